// Entry point of every npm command. It needs only Node.js 18 and npm, installs what is missing, and hands
// over to the project's own Node.js, which runs TypeScript directly.
import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readdirSync, realpathSync, rmSync, statSync } from 'node:fs'
import module from 'node:module'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const at = (...parts) => join(root, ...parts)
const ownNode = at('node_modules', 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')
/** No program, but it is brought like one. */
const JAPANESE_FONT = 'a Japanese font'
/** Where Debian has it: asking for all fonts would hold up every start. */
const NOTO_FONT = '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc'
const [command = 'start', ...args] = process.argv.slice(2)
/** Not for a test or a link, which can't wait for an installation. */
const isUsersStart =
  command === 'start' && !args.some(argument => argument === '--control' || argument.includes('://'))

if (existsSync(at('.update', 'installing'))) {
  requireWritable('An update of Tavrine was cut off and has to be finished')
  run(ownNode, [at('scripts', 'finish-install.ts')])
  // this file may be a new one now
  await goOnAs(process.execPath, process.argv.slice(1))
}
if (
  !existsSync(ownNode) ||
  changed(at('package-lock.json')) > changed(at('node_modules', '.package-lock.json'))
) {
  requireWritable('Packages that Tavrine needs have to be installed')
  console.log('Installing packages (700 MB, up to a few minutes)…')
  installPackages()
}
bringSystemPackages()

const programs = {
  start: 'dist/main/index.js',
  test: 'scripts/test.ts',
  bench: 'scripts/bench.ts',
  dev: 'scripts/dev.ts',
  'sample-company': 'scripts/sample-company.ts',
  build: null,
}
if (!Object.hasOwn(programs, command)) fail(`Unknown command "${command}".`)
const sources = ['renderer', 'bridge', 'common', 'main', 'platform'].map(folder => at(folder))
if (
  command === 'build' ||
  Math.max(newest(sources), changed(at('vite.config.ts'))) > changed(at(programs.start))
) {
  requireWritable('Tavrine has to be built')
  console.log('Building…')
  run(ownNode, [at('scripts/build.ts')])
}
if (isUsersStart) fetchSpeakerModels()
if (programs[command]) await become(at(programs[command]), args)

/** Goes on as that program: npm already runs this script with the project's own Node.js once it is installed. */
async function become(program, parameters) {
  const compiled = at('node_modules', '.cache', 'compiled')
  if (realpathSync(process.execPath) === realpathSync(ownNode)) {
    process.env.NODE_COMPILE_CACHE = compiled
    module.enableCompileCache(compiled)
    process.argv = [process.execPath, program, ...parameters]
    await import(pathToFileURL(program).href)
    return
  }
  await goOnAs(ownNode, [program, ...parameters], { NODE_COMPILE_CACHE: compiled })
}

/** Ends with that program. */
function goOnAs(program, parameters, env = {}) {
  const options = { stdio: 'inherit', cwd: root, env: { ...process.env, ...env } }
  const child = spawn(program, parameters, options)
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal))
  child.on('exit', (code, signal) => process.exit(signal ? 1 : code))
  return new Promise(() => {})
}

function installPackages() {
  const ending = process.platform === 'win32' ? '.cmd' : ''
  // npm would wait over a minute before it says that there is no network
  const options = ['--loglevel=error', '--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=5000']
  const install = ['ci', '--no-fund', '--no-audit', ...options]
  const failure = 'The packages could not be installed. Is this computer online? Try again once it is.'
  if (canInstall(`npm${ending}`)) return run(`npm${ending}`, install, failure)
  const folder = at('dist', 'npm')
  const clear = () => {
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch {
      // what is left of an interrupted installation may still write there
    }
  }
  clear()
  // always a new one: npm takes a half-filled one for complete
  const newer = join(folder, String(Date.now()))
  run(`npm${ending}`, ['install', ...install.slice(1), 'node@24', 'npm@11', `--prefix=${newer}`], failure)
  const PATH = join(newer, 'node_modules', '.bin') + delimiter + process.env.PATH
  run(`npm${ending}`, install, failure, { ...process.env, PATH })
  clear()
}

/**
 * Before version 10, npm can't read our "overrides". Any version leaves out packages for which the Node.js that runs it
 * is too old, though only our own will run them.
 */
function canInstall(program) {
  const shell = program.endsWith('.cmd')
  const { stdout } = spawnSync(program, ['version', '--json'], { encoding: 'utf8', shell })
  const { npm = '', node = '' } = JSON.parse(stdout || '{}')
  const [major, minor] = node.split('.').map(Number)
  const isNewNode = major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)
  return isNewNode && Number.parseInt(npm, 10) >= 10
}

/** Beside the application, which works without them; tests use no network. */
function fetchSpeakerModels() {
  const folder = at('resources', 'diarization')
  if (['segmentation.onnx', 'embedding.onnx'].every(name => existsSync(join(folder, name)))) return
  const program = at('main', 'speakers', 'models', 'fetch-models.ts')
  spawn(ownNode, [program, folder], { stdio: ['pipe', 'inherit', 'inherit'] })
    .on('error', () => {})
    .unref()
}

/** On Debian, root gets what is missing; everybody else is told what to install, of the browser by the application. */
function bringSystemPackages() {
  if (process.platform !== 'linux') return
  const mayInstall = process.getuid() === 0 && existsSync('/usr/bin/apt-get')
  // the bench starts the application as a user does, and must not time an installation
  const starts = isUsersStart || command === 'bench'
  const forMeetings = {
    parec: 'pulseaudio-utils',
    mpg123: 'mpg123',
    'fc-list': 'fontconfig',
    [JAPANESE_FONT]: 'fonts-noto-cjk',
    // a sign-in in the browser comes back through what it lists
    'update-desktop-database': 'desktop-file-utils',
    // reads imported files that are neither MP3 nor our own WAV; too big for tests, which do without
    ...(starts ? { ffmpeg: 'ffmpeg' } : {}),
  }
  const fileDialog = !starts || onPath('kdialog') ? {} : { zenity: 'zenity' }
  const wanted = {
    chromium: 'chromium',
    ...forMeetings,
    ...fileDialog,
    ...(command === 'start' ? {} : testPackages()),
  }
  if (mayInstall) install(wanted)
  // tests find the programs of no other package
  if (command === 'test') process.env.TAVRINE_TEST_PACKAGES = Object.values(wanted).join(' ')
  const missing = missingPackages({ ...forMeetings, ...fileDialog })
  if (missing.length === 0) return
  console.log(
    `For the sign-in in your browser, the other side of a call, imported recordings, file dialogs and Japanese text: sudo apt install ${missing.join(' ')}`,
  )
}

function install(wanted) {
  const packages = missingPackages(wanted)
  if (packages.length === 0) return
  console.log(`Installing ${packages.join(', ')}…`)
  const apt = (...parameters) =>
    spawnSync('apt-get', ['-y', '-qq', ...parameters], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', DEBCONF_NOWARNINGS: 'yes' },
    })
  const bring = (...names) => apt('install', '--no-install-recommends', ...names).status === 0
  apt('update')
  // one that this system doesn't have must not keep the others away
  if (!bring(...packages)) for (const name of packages) bring(name)
}

/** By the program that tells whether they are there. */
function missingPackages(wanted) {
  const missing = Object.entries(wanted).filter(([program]) => !isThere(program))
  return [...new Set(missing.flatMap(([, packages]) => packages.split(' ')))]
}

/** A virtual screen with a window manager, for tests of real windows, and voices with a sound server. */
function testPackages() {
  return {
    Xvfb: 'xvfb',
    openbox: 'openbox',
    wmctrl: 'wmctrl',
    xprop: 'x11-utils',
    'xdg-open': 'xdg-utils',
    xdotool: 'xdotool',
    pulseaudio: 'pulseaudio',
    'pipewire-pulse': 'pipewire pipewire-pulse wireplumber',
    flite: 'flite',
    // other programs to dictate into, and the buses on which they tell about their fields
    xterm: 'xterm',
    xclip: 'xclip',
    mousepad: 'mousepad at-spi2-core',
    'dbus-daemon': 'dbus-daemon',
    'dbus-send': 'dbus-bin',
    ps: 'procps',
    // what recordings are measured against
    ...(command === 'bench' ? { lame: 'lame' } : {}),
  }
}

function isThere(program) {
  if (program !== JAPANESE_FONT) return onPath(program)
  if (existsSync(NOTO_FONT)) return true
  const { stdout } = spawnSync('fc-list', [':lang=ja', 'family'], { encoding: 'utf8' })
  return Boolean(stdout?.trim())
}

function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, program)))
}

function changed(file) {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
}

function newest(folders) {
  let latest = 0
  for (const folder of folders) {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.name.endsWith('.test.ts')) continue
      const path = `${folder}/${entry.name}`
      latest = Math.max(latest, entry.isDirectory() ? newest([path]) : changed(path))
    }
  }
  return latest
}

function run(
  file,
  parameters,
  failure = `${[file, ...parameters].join(' ')} did not succeed.`,
  env = process.env,
) {
  const shell = file.endsWith('.cmd')
  // a shell would cut a path at its blanks
  const given = shell ? parameters.map(each => `"${each}"`) : parameters
  const { status } = spawnSync(file, given, { stdio: 'inherit', cwd: root, env, shell })
  if (status !== 0) fail(failure)
}

/** Whoever may only read the folder can start what is complete there. */
function requireWritable(task) {
  try {
    accessSync(root, constants.W_OK)
  } catch {
    fail(`${task}, but you may not change ${root}. Somebody who may must run "npm start" there once.`)
  }
}

function fail(message) {
  console.error(message)
  process.exit(1)
}
