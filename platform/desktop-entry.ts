/** What a desktop entry can't hold without quotes. */
const RESERVED = /[\s"'\\><~|&;$*?#()`]/

/** `more` are its last lines. */
export const desktopEntry = (name: string, exec: string, ...more: string[]): string =>
  ['[Desktop Entry]', 'Type=Application', `Name=${name}`, `Exec=${exec}`, ...more, ''].join('\n')

/**
 * The value of an entry's "Exec". `xdg-open` without a desktop environment takes quotes for a part of the name, so
 * only what needs them gets them.
 */
export function execLine(command: readonly string[]): string {
  return command.map(argument => escaped(RESERVED.test(argument) ? quoted(argument) : argument)).join(' ')
}

const quoted = (argument: string) => `"${argument.replace(/["`$\\]/g, '\\$&')}"`

/** An argument is quoted first, and then escaped once more as a value. */
const escaped = (argument: string) => argument.replaceAll('\\', '\\\\').replaceAll('%', '%%')

/** The command of an entry that was written with `execLine`. */
export function commandIn(entry: string): string[] {
  const [, line = ''] = /^Exec=(.*)$/m.exec(entry) ?? []
  const value = line.replaceAll('\\\\', '\\').replaceAll('%%', '%')
  return [...value.matchAll(/"((?:\\.|[^"\\])*)"|\S+/g)].map(
    ([argument, quoted]) => quoted?.replace(/\\(.)/g, '$1') ?? argument,
  )
}
