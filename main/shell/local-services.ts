import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import type { OwnKeys } from '../../common/providers.ts'
import { messageOf } from '../../common/values.ts'
import { packaged, root } from '../basics/build.ts'
import {
  configuredHosts,
  namesEveryHost,
  type ServiceHosts,
  withLocalHosts,
} from '../settings/service-hosts.ts'
import { guardLocalPorts } from './port-owner.ts'
import { StartError } from './start-error.ts'

export interface OutsideServices {
  hosts: ServiceHosts
  /** Tells the accounts of this start from those of others; the local services may change their port. */
  backendId: string
  /** Lets the local backend use the keys from Settings; another backend never gets them. */
  shareKeys: (keys: OwnKeys) => void
}

/** The configured outside services, and the local ones, started with the application, for the rest. */
export async function startServiceHosts(userData: string, control: boolean): Promise<OutsideServices> {
  const configured = hostsOfThisStart()
  guardLocalPorts([configured.webBase, configured.backendUrl])
  const backendId = configured.backendUrl ?? 'local'
  if (namesEveryHost(configured)) return { hosts: configured, backendId, shareKeys: () => {} }
  const local = await startLocalServices(join(userData, 'local-services'), control)
  const relaysSpeech = Boolean(process.env.TAVRINE_SPEECH_KEY)
  return {
    hosts: withLocalHosts(configured, local.hosts, { offline: control, relaysSpeech }),
    backendId,
    shareKeys: local.shareKeys,
  }
}

function hostsOfThisStart(): Partial<ServiceHosts> {
  try {
    return configuredHosts(packaged)
  } catch (error) {
    throw new StartError(`The file that TAVRINE_HOSTS names can't be used. ${messageOf(error)}`)
  }
}

const FIRST_RESTART_MS = 500
const LONGEST_RESTART_MS = 60_000

/**
 * They end with this process, however it ends, and come back when they end before it. This process owns the port
 * and hands each connection over, so nobody else can take the port while they are down, and early requests wait.
 */
async function startLocalServices(
  dataFolder: string,
  control: boolean,
): Promise<Omit<OutsideServices, 'backendId'>> {
  const server = await listen(dataFolder)
  const { port } = server.address() as AddressInfo
  const waiting: Socket[] = []
  let ready: ChildProcess | null = null
  let keys: OwnKeys | undefined
  const handOver = (socket: Socket) => {
    if (!ready) return void waiting.push(socket)
    ready.send('connection', socket, error => error && socket.destroy())
  }
  server.on('connection', socket => handOver(socket.on('error', () => {})))

  const program = join(root, 'local-services', 'main.ts')
  const options = ['--data', dataFolder, '--port', String(port), ...(control ? ['--control'] : [])]
  const run = (restartMs: number) => {
    const child = spawn(process.execPath, [program, ...options], {
      stdio: ['pipe', 'ignore', 'inherit', 'ipc'],
      // a signal from the terminal is for us alone: the last steps before our end still need them
      detached: process.platform !== 'win32',
    })
    child.unref()
    child.once('message', () => {
      ready = child
      if (keys) child.send(keys)
      for (const socket of waiting.splice(0)) handOver(socket)
    })
    child.on('exit', (code, signal) => {
      ready = null
      for (const socket of waiting.splice(0)) socket.destroy()
      console.error(`[LocalServices] ended with ${signal ?? `code ${code}`} and start again`)
      setTimeout(run, restartMs, Math.min(restartMs * 2, LONGEST_RESTART_MS)).unref()
    })
  }
  run(FIRST_RESTART_MS)
  return {
    hosts: { ...localServiceHosts(port), ticketFolder: join(dataFolder, 'tickets') },
    shareKeys: given => {
      keys = given
      ready?.send(given, () => {})
    },
  }
}

/** On the same port as last time when it is free, because addresses of an earlier start stand in files. */
async function listen(dataFolder: string): Promise<Server> {
  const portFile = join(dataFolder, 'port')
  const last = Number(await readFile(portFile, 'utf8').catch(() => 0)) || 0
  const server = await listenOn(last).catch(() => {
    console.warn(
      `[LocalServices] Another program has taken port ${last}: share links copied before now are dead. Copy them again.`,
    )
    return listenOn(0)
  })
  await mkdir(dataFolder, { recursive: true, mode: 0o700 })
  await writeFile(portFile, String((server.address() as AddressInfo).port))
  return server
}

async function listenOn(port: number): Promise<Server> {
  const server = createServer({ pauseOnConnect: true, noDelay: true }).listen(port, '127.0.0.1')
  await once(server, 'listening')
  return server
}
