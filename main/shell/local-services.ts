import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import { messageOf } from '../../common/values.ts'
import { configuredHosts, type ServiceHosts } from '../settings/service-hosts.ts'
import { packaged, root } from './build.ts'
import { StartError } from './start-error.ts'

export interface ServicesStart {
  hosts: ServiceHosts
  /** They answer from here on; what the start itself sends has to wait for it. */
  ready: Promise<unknown>
}

/** The configured outside services, or else the local ones, started with the application. */
export async function startServiceHosts(userData: string, control: boolean): Promise<ServicesStart> {
  const hosts = hostsOfThisStart()
  return hosts
    ? { hosts, ready: Promise.resolve() }
    : startLocalServices(join(userData, 'local-services'), control)
}

function hostsOfThisStart(): ServiceHosts | null {
  try {
    return configuredHosts(packaged)
  } catch (error) {
    throw new StartError(`The file that TAVRINE_HOSTS names can't be used. ${messageOf(error)}`)
  }
}

const FIRST_RESTART_MS = 500
const LONGEST_RESTART_MS = 60_000

/** They end with this process, however it ends, and come back when they end before it. */
async function startLocalServices(dataFolder: string, control: boolean): Promise<ServicesStart> {
  const port = await choosePort(dataFolder)
  const program = join(root, 'local-services', 'main.ts')
  const options = ['--data', dataFolder, '--port', String(port), ...(control ? ['--control'] : [])]
  const run = (restartMs: number) => {
    const child = spawn(process.execPath, [program, ...options], { stdio: ['pipe', 'pipe', 'inherit'] })
    child.unref()
    child.on('exit', (code, signal) => {
      console.error(`[LocalServices] ended with ${signal ?? `code ${code}`} and start again`)
      setTimeout(run, restartMs, Math.min(restartMs * 2, LONGEST_RESTART_MS)).unref()
    })
    return once(child.stdout, 'data')
  }
  return { hosts: localServiceHosts(port), ready: run(FIRST_RESTART_MS) }
}

/** The same as last time when it is free, because addresses of an earlier start stand in files. */
async function choosePort(dataFolder: string): Promise<number> {
  const last = Number(await readFile(join(dataFolder, 'port'), 'utf8').catch(() => 0))
  return (last && (await freePort(last))) || ((await freePort(0)) as number)
}

function freePort(wished: number): Promise<number | null> {
  return new Promise(resolve => {
    const server = createServer()
    server.on('error', () => resolve(null))
    server.listen(wished, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}
