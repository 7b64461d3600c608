import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

const levels = { log: 'INFO', warn: 'WARN', error: 'ERROR' } as const

/**
 * From now on everything printed on the console also stands in the day's file, in the order it was printed. Unless
 * `verbose`, the terminal shows only warnings and errors.
 */
export function startDailyLog(folder: string, verbose: boolean): void {
  try {
    mkdirSync(folder, { recursive: true })
  } catch {
    return
  }
  for (const output of Object.keys(levels) as Array<keyof typeof levels>) {
    const print = console[output].bind(console)
    console[output] = (...args: unknown[]) => {
      if (verbose || output !== 'log') print(...args)
      try {
        const now = new Date().toISOString()
        const line = `[${now}] [${levels[output]}] ${args.map(asText).join(' ')}\n`
        appendFileSync(join(folder, `pellwyn-${now.slice(0, 10)}.log`), line)
      } catch {
        // a full disk must not stop what is being logged
      }
    }
  }
}

function asText(value: unknown): string {
  if (value instanceof Error) return value.stack ?? String(value)
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
}
