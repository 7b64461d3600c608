/** Sets this process's clock off by so many milliseconds, as that of a computer may be. */
export function shiftClock(milliseconds: number): void {
  const RealDate = Date
  globalThis.Date = class extends RealDate {
    constructor(...given: [] | [number]) {
      super(given[0] ?? RealDate.now() + milliseconds)
    }

    static override now = () => RealDate.now() + milliseconds
  } as DateConstructor
}
