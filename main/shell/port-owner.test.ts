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
  }).listen(0, '127.0.0.1', () => console.log(server.address().port))`

test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'another user who took the port gets nothing',
  async () => {
    const stranger = spawn(process.execPath, ['-e', SERVER], { uid: STRANGER, gid: STRANGER, cwd: '/' })
    onTestFinished(() => void stranger.kill())
    const [port] = await once(stranger.stdout, 'data')
    let heard = ''
    stranger.stdout.on('data', chunk => (heard += chunk))
    const own = createServer((_, response) => response.end('hello')).listen(0, '127.0.0.1')
    onTestFinished(() => void own.close())
    await once(own, 'listening')
    const address = (port: unknown) => `http://127.0.0.1:${String(port).trim()}`
    const ownAddress = address((own.address() as AddressInfo).port)
    guardLocalPorts([ownAddress, `${address(port)}/backend`])

    const headers = { authorization: 'Bearer secret' }
    expect(await (await fetch(ownAddress, { headers })).text()).toBe('hello')
    await expect(fetch(address(port), { headers })).rejects.toThrow()
    expect(heard).toBe('')
  },
)
