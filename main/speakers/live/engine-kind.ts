/*
 * Picks the engine that suits the platform, and builds the command line that starts its helper.
 */
import { existsSync } from 'node:fs'
import { availableParallelism, release } from 'node:os'
import { join } from 'node:path'

export type EngineKind = 'coreml' | 'onnx'

export interface HelperCommand {
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
}

export function speakerEngineKind(
  platform = process.platform,
  arch = process.arch,
  kernel = release(),
): EngineKind | null {
  if (arch !== 'arm64' && arch !== 'x64') return null
  // Kernel 23 is macOS 14. Older systems and Intel Macs get the ONNX worker.
  if (platform === 'darwin') return arch === 'arm64' && Number.parseInt(kernel, 10) >= 23 ? 'coreml' : 'onnx'
  return platform === 'win32' ? 'onnx' : null
}

/** Null on a machine without a kind, and in a build that doesn't bring the helper. */
export function helperCommand(
  kind: EngineKind | null,
  resources: string,
  modelFolder: string,
): HelperCommand | null {
  // Without a kind this path means nothing, and the next line returns before it is used.
  const helper = join(resources, kind === 'onnx' ? 'workers/speakers-onnx-worker.mjs' : 'tavrine-speakers')
  if (!kind || !existsSync(helper)) return null
  if (kind === 'coreml') return { program: helper, args: [modelFolder], env: { PATH: '/usr/bin:/bin' } }
  // Half the cores, but from 2 to 4: 16 cores give 4 threads, and 2 cores still give 2.
  const threads = Math.min(4, Math.max(2, availableParallelism() >> 1))
  const runtime = join(resources, 'onnxruntime')
  return {
    program: process.execPath,
    args: [helper, modelFolder, '--ort', runtime, '--model', 'model.onnx', '--threads', String(threads)],
    env: process.env,
  }
}
