import { type ChildProcess, execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { extname, resolve } from 'node:path'
import { endWithThisProcess } from './child-processes.ts'
import { keepAbove } from './window-looks.ts'

/** "Minutes 26.12" and "Dr. Ito" have none. */
const ENDING = /[^/\\]\.[a-z][a-z0-9]*$/i

interface FileFilter {
  name: string
  /** Endings without a dot; "*" stands for every file. */
  extensions: string[]
}

interface Ask {
  kind: 'folder' | 'save' | 'open'
  title: string
  proposal?: string
  filters?: FileFilter[]
}

/** The system's own file dialogs. Each returns a path, or null when the user cancelled. */
export class Dialogs {
  readonly #downloads: string
  readonly #missingMessage: () => string
  readonly #owner: string
  readonly #open = new Map<string, ChildProcess>()

  /**
   * `missingMessage` says what to install when the system has no dialog program. The dialogs stay above the window
   * whose class name holds `owner`.
   */
  constructor(downloads: string, missingMessage: () => string, owner: string) {
    this.#downloads = downloads
    this.#missingMessage = missingMessage
    this.#owner = owner
  }

  chooseFolder(title: string): Promise<string | null> {
    return this.#ask({ kind: 'folder', title })
  }

  /** `name` is proposed: a path, or a file name in the downloads folder. */
  async chooseSavePath(title: string, name: string, filter?: FileFilter): Promise<string | null> {
    const proposal = resolve(this.#downloads, name)
    const path = await this.#ask({ kind: 'save', title, proposal, filters: filter && [filter] })
    const named = path && !ENDING.test(path) && path + extname(proposal)
    // the dialog asked only about the name as it was typed
    return named && !existsSync(named) ? named : path
  }

  chooseFile(title: string, filters: FileFilter[]): Promise<string | null> {
    return this.#ask({ kind: 'open', title, filters })
  }

  async #ask(question: Ask): Promise<string | null> {
    // who asks again doesn't see the first one
    this.#open.get(question.title)?.kill()
    for (const [program, args] of commands(question)) {
      const answer = await run(program, args, dialog => {
        this.#open.set(question.title, dialog)
        void keepAbove(dialog, this.#owner)
      })
      if (answer !== 'missing') return answer
    }
    throw new Error(this.#missingMessage())
  }
}

function run(
  program: string,
  args: string[],
  opened: (dialog: ChildProcess) => void,
): Promise<string | null | 'missing'> {
  return new Promise((resolve, reject) => {
    const dialog = execFile(program, args, { encoding: 'utf8' }, (error, stdout, stderr) => {
      const path = stdout.replace(/\r?\n$/, '')
      if (!error) resolve(path || null)
      else if (error.code === 'ENOENT') resolve('missing')
      // every one of these programs ends with 1 when the user cancels
      else if (error.code === 1 || dialog.killed) resolve(null)
      else reject(new Error(stderr.trim() || error.message))
    })
    endWithThisProcess(dialog)
    opened(dialog)
  })
}

const ZENITY = {
  folder: ['--directory'],
  // before version 4 it would replace a file without asking
  save: ['--save', '--confirm-overwrite'],
  open: [],
}
const KDIALOG = { folder: '--getexistingdirectory', save: '--getsavefilename', open: '--getopenfilename' }

function commands(question: Ask): Array<[string, string[]]> {
  if (process.platform === 'darwin') return [['osascript', ['-e', appleScript(question)]]]
  if (process.platform === 'win32')
    return [['powershell', ['-NoProfile', '-STA', '-Command', powerShell(question)]]]
  const { kind, title, proposal, filters = [] } = question
  const zenity = [...ZENITY[kind], `--title=${title}`, ...(proposal ? [`--filename=${proposal}`] : [])]
  const kdialog = ['--title', title, KDIALOG[kind], proposal ?? '.']
  return [
    ['zenity', ['--file-selection', ...zenity, ...filters.map(zenityFilter)]],
    ['kdialog', filters.length > 0 ? [...kdialog, filters.map(kdialogFilter).join('\n')] : kdialog],
  ]
}

const globs = ({ extensions }: FileFilter) =>
  extensions.map(ending => (ending === '*' ? '*' : `*.${ending}`)).join(' ')
const zenityFilter = (filter: FileFilter) => `--file-filter=${filter.name} | ${globs(filter)}`
const kdialogFilter = (filter: FileFilter) => `${filter.name} (${globs(filter)})`

function appleScript(question: Ask): string {
  const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`
  const prompt = `with prompt ${quoted(question.title)}`
  if (question.kind === 'folder') return `POSIX path of (choose folder ${prompt})`
  if (question.kind === 'open') return `POSIX path of (choose file ${prompt})`
  const name = question.proposal?.split('/').at(-1) ?? ''
  return `POSIX path of (choose file name ${prompt} default name ${quoted(name)})`
}

function powerShell(question: Ask): string {
  // typographic quotes end a string too, and a proposed name may come from the backend
  const quoted = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
  const show = "if ($d.ShowDialog() -ne 'OK') { exit 1 }"
  // the path would come back in the console's own code page
  const forms =
    '[Console]::OutputEncoding = New-Object Text.UTF8Encoding; Add-Type -AssemblyName System.Windows.Forms'
  if (question.kind === 'folder') {
    return `${forms}; $d = New-Object System.Windows.Forms.FolderBrowserDialog; $d.Description = ${quoted(question.title)}; ${show}; $d.SelectedPath`
  }
  const type = question.kind === 'save' ? 'SaveFileDialog' : 'OpenFileDialog'
  const name = question.proposal ? `$d.FileName = ${quoted(question.proposal)}; ` : ''
  return `${forms}; $d = New-Object System.Windows.Forms.${type}; $d.Title = ${quoted(question.title)}; ${name}${show}; $d.FileName`
}
