/*
 * Checks with real processes that a request with an authorization header reaches a server of the
 * user's own and no server of another user. One server runs in the test itself, two run as
 * strangers, and the guard is installed once their ports are known. What the strangers print about
 * requests is gathered in `heard`, which has to stay empty.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { guardLocalPorts } from './port-owner.ts'

const STRANGER = 65_534
const SERVER = `
  const server = require('node:http').createServer((request, response) => {
    console.log(request.headers.authorization)
    response.end('hello')
  }).listen(Number(process.argv[1]), process.argv[2], () => console.log(server.address().port))`

// Starting a process as another user takes root, and the guard does nothing outside Linux.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'another user who took the port gets nothing',
  async () => {
    let heard = ''
    const strangerAt = async (port: number, host: string) => {
      const options = { uid: STRANGER, gid: STRANGER, cwd: '/' }
      const stranger = spawn(process.execPath, ['-e', SERVER, String(port), host], options)
      onTestFinished(() => void stranger.kill())
      // The first output is the port; the listener comes after it, so that `heard` holds what
      // requests bring.
      const taken = Number(await once(stranger.stdout, 'data'))
      stranger.stdout.on('data', chunk => (heard += chunk))
      return taken
    }
    const own = createServer((_, response) => response.end('hello')).listen(0, '127.0.0.1')
    onTestFinished(() => void own.close())
    await once(own, 'listening')
    const ownPort = (own.address() as AddressInfo).port
    const takenPort = await strangerAt(0, '127.0.0.1')
    // "localhost" may mean either address
    await strangerAt(ownPort, '::1')
    guardLocalPorts([`http://localhost:${ownPort}`, `http://127.0.0.1:${takenPort}/backend`])

    const headers = { authorization: 'Bearer secret' }
    expect(await (await fetch(`http://127.0.0.1:${ownPort}`, { headers })).text()).toBe('hello')
    // The second address has the number of our own port, but on IPv6 it is a stranger's, so the
    // number alone can't decide.
    for (const address of [`127.0.0.1:${takenPort}`, `[::1]:${ownPort}`])
      await expect(fetch(`http://${address}`, { headers })).rejects.toThrow()
    expect(heard).toBe('')
  },
)
