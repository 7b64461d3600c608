import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { ServiceHosts } from '../settings/service-endpoints.ts'

/** Starts the outside services on this computer; they end with this process, however it ends. */
export async function startLocalServices(
  root: string,
  dataFolder: string,
  control: boolean,
): Promise<ServiceHosts> {
  const program = join(root, 'local-services', 'main.ts')
  const child = spawn(process.execPath, [program, '--data', dataFolder, ...(control ? ['--control'] : [])], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const lines = createInterface({ input: child.stdout })
  const failed = once(child, 'exit').then(([code]) => {
    throw new Error(`The local services ended with code ${code}.`)
  })
  failed.catch(() => {})
  const [hosts] = await Promise.race([once(lines, 'line'), failed])
  child.unref()
  return JSON.parse(hosts)
}
