/*
 * Puts text on the system clipboard. On macOS and Windows it feeds a command-line program through
 * its standard input; elsewhere it offers the text through one X11 selection, made on the first
 * call and reused afterwards.
 */
import { execFile } from 'node:child_process'
import type { Selection } from './x11/selection.ts'

let x11Clipboard: Selection | undefined

/** Works whichever window has the focus, which a page's own clipboard doesn't. */
export async function writeClipboardText(text: string): Promise<void> {
  if (process.platform === 'darwin') return pipeTo('pbcopy', Buffer.from(text))
  if (process.platform === 'win32') return pipeTo('clip', Buffer.from(text, 'utf16le'))
  const [{ Selection }, { sharedConnection }] = await Promise.all([
    import('./x11/selection.ts'),
    import('./x11/connection.ts'),
  ])
  // This runs in one go after the await, so overlapping calls still share one selection.
  x11Clipboard ??= new Selection(sharedConnection(), 'CLIPBOARD')
  x11Clipboard.offerText(text)
}

function pipeTo(program: string, input: Buffer): Promise<void> {
  // `pbcopy` decodes its input by the locale, so without this, letters beyond ASCII could be
  // garbled.
  const env = { ...process.env, LC_CTYPE: 'UTF-8' }
  return new Promise((resolve, reject) => {
    const child = execFile(program, { env, windowsHide: true }, error => (error ? reject(error) : resolve()))
    child.stdin?.on('error', reject).end(input)
  })
}
