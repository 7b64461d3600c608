const ASSUMED_LIFE_MS = 600_000
const MARGIN_MS = 60_000

type Mint = () => Promise<{ key: string; expiresAt: number | null }>

/** Keeps one short-lived speech key ready, so that a dictation needn't wait for it. */
export class SttKeyPool {
  readonly #mint: Mint
  #pooled: { key: string; expiresAt: number } | null = null
  #minting: object | null = null

  constructor(mint: Mint) {
    this.#mint = mint
  }

  get ready(): boolean {
    return this.#pooled !== null && this.#pooled.expiresAt - MARGIN_MS > Date.now()
  }

  warm(): void {
    if (this.#minting || this.ready) return
    const askedAt = Date.now()
    const minting = this.#mint()
      .catch(() => null)
      .then(minted => {
        if (this.#minting !== minting) return
        this.#minting = null
        this.#pooled = minted && { key: minted.key, expiresAt: minted.expiresAt ?? askedAt + ASSUMED_LIFE_MS }
      })
    this.#minting = minting
  }

  async take(): Promise<string> {
    const pooled = this.ready ? this.#pooled : null
    this.#pooled = null
    const { key } = pooled ?? (await this.#mint())
    this.warm()
    return key
  }

  /** Keys belong to the account that minted them; one that is on its way is dropped too. */
  clear(): void {
    this.#pooled = null
    this.#minting = null
  }
}
