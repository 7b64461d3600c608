/*
 * Asks the platform's own command line tools about the keyboard setting and the running programs.
 * A tool that fails or takes longer than three seconds counts as empty output, so the facts get
 * thinner but the call goes on.
 */
import { execFile } from 'node:child_process'
import { otherDictationApps } from '../../../common/dictation/keys/conflicts.ts'
import type { SystemFacts } from '../../../common/dictation/status.ts'

const TOOL_TIMEOUT_MS = 3000

function outputOf(program: string, ...args: string[]): Promise<string> {
  return new Promise(resolve => {
    execFile(program, args, { timeout: TOOL_TIMEOUT_MS, windowsHide: true }, (error, output) =>
      resolve(error ? '' : output),
    )
  })
}

export async function systemFacts(): Promise<SystemFacts> {
  if (process.platform === 'win32') {
    const lines = (await outputOf('tasklist', '/fo', 'csv', '/nh')).split('\n')
    // Each row starts with the quoted program name, so the part before the first separator is
    // taken and its quote is removed.
    return {
      keyLayout: 'win32',
      running: lines.map(line => line.split('","')[0]!.replaceAll('"', '').trim()).filter(Boolean),
    }
  }
  if (process.platform !== 'darwin') return { keyLayout: 'darwin', fnUsage: null, running: [] }
  // A failed read leaves this empty. The pattern below then gives null, where Number alone would
  // make it 0.
  const fnUsage = (await outputOf('defaults', 'read', 'com.apple.HIToolbox', 'AppleFnUsageType')).trim()
  const processes = await outputOf('ps', '-axo', 'comm=')
  return {
    keyLayout: 'darwin',
    fnUsage: /^[0-3]$/.test(fnUsage) ? Number(fnUsage) : null,
    running: otherDictationApps
      .filter(app => processes.includes(`/${app.bundleFolder}/`))
      .flatMap(app => app.ids),
  }
}
