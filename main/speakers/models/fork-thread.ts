/*
 * Stands between the main process and a forked child: events from the child become reports on the
 * parent port, and requests from the port go to the child.
 */
import { fork } from 'node:child_process'
import { createInterface } from 'node:readline'
import { parentPort, workerData } from 'node:worker_threads'
import type { ProcessEvent } from './worker-process.ts'

// Runs the program given and passes messages both ways; null kills it.

const report = (event: ProcessEvent) => parentPort?.postMessage(event)
const child = fork(workerData, { execArgv: [], stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })
report({ type: 'started', pid: child.pid })

/**
 * An `error` doesn't prove that the process is gone, so it is killed first; after an exit that
 * does nothing.
 */
function end(reason: string): void {
  child.kill('SIGKILL')
  report({ type: 'ended', reason })
  parentPort?.close()
}

child.on('message', message => report({ type: 'message', message }))
child.on('exit', (code, signal) => end(`exited (${code ?? signal})`))
child.on('error', error => end(error.message))
if (child.stderr) createInterface(child.stderr).on('line', line => report({ type: 'stderr', line }))
parentPort?.on('message', request => (request ? child.send(request) : child.kill('SIGKILL')))
