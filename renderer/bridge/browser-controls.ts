const FUNCTION_KEYS = /^(F1|F3|F5|F7|F12|Browser\w+|Close|New)$/
/**
 * With Ctrl or Cmd: reload, close, new windows and tabs, open, save, print, source, history, downloads. Also find:
 * while the browser's find bar has the focus, every shortcut bypasses the page.
 */
const COMMAND_KEYS = /^(r|w|n|t|o|s|p|u|j|f|g|F4)$/i
/** With Shift or Alt as well: developer tools, quit, clear browsing data. */
const TOOL_KEYS = /^(i|c|q|Delete)$/i
const MOUSE_BACK = 3

/** The window is a browser's, and its shortcuts and menu would end a running recording. */
export function blockBrowserControls(): void {
  const block = <Type extends keyof WindowEventMap>(
    type: Type,
    when: (event: WindowEventMap[Type]) => boolean,
  ) => window.addEventListener(type, event => when(event) && event.preventDefault(), { capture: true })
  block('keydown', isBrowserShortcut)
  block('mouseup', ({ button }) => button >= MOUSE_BACK)
  block('contextmenu', () => true)
  // what they promise there, they do here
  window.addEventListener('keydown', event => {
    if (!isBrowserShortcut(event)) return
    if (/^f$/i.test(nameOf(event)) && !event.shiftKey) search()
    if (/^(BrowserBack|ArrowLeft)$/.test(event.key)) goBack()
  })
  window.addEventListener('mouseup', ({ button }) => button === MOUSE_BACK && goBack())
}

/** In the dialog in front, if one keeps the page from being used. */
function shown<Type extends HTMLElement>(selector: string): Type | undefined {
  const front = [...document.querySelectorAll('[aria-modal=true]')].at(-1) ?? document
  return [...front.querySelectorAll<Type>(selector)].find(element => element.checkVisibility())
}

function search(): void {
  const field = shown<HTMLInputElement>('main input[type=search], [aria-modal=true] input[type=search]')
  field?.focus()
  field?.select()
}

function goBack(): void {
  const wayBack = shown('[data-back]')
  // fields save when they are left
  wayBack?.focus({ preventScroll: true })
  wayBack?.click()
}

/** On layouts without Latin letters the browser goes by the key's position. */
export function nameOf({ key, code }: KeyboardEvent): string {
  return /^[ -~]+$/.test(key) ? key : code.replace('Key', '')
}

/** That letter with Ctrl or Cmd. On Windows, AltGr arrives as Ctrl+Alt and types a character. */
export function isCommand(event: KeyboardEvent, letter: string): boolean {
  const name = event.altKey ? event.key : nameOf(event)
  return (event.ctrlKey || event.metaKey) && name.toLowerCase() === letter
}

function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key, altKey, shiftKey } = event
  const isMac = navigator.platform.startsWith('Mac')
  if (FUNCTION_KEYS.test(key)) return true
  // the browser's task manager
  if (shiftKey && key === 'Escape') return true
  if (!isMac && altKey && /^(ArrowLeft|ArrowRight|Home)$/.test(key)) return true
  // on Windows, AltGr arrives as Ctrl+Alt and types a character
  if (isMac ? !event.metaKey : !event.ctrlKey || altKey) return false
  const name = nameOf(event)
  return (
    COMMAND_KEYS.test(name) || ((shiftKey || altKey) && TOOL_KEYS.test(name)) || (!isMac && /^h$/i.test(name))
  )
}
