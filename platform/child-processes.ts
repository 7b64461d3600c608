import type { ChildProcess } from 'node:child_process'

/** For programs that would otherwise outlive the application. */
export function endWithThisProcess(child: ChildProcess): void {
  const kill = () => child.kill()
  process.once('exit', kill)
  child.once('close', () => process.off('exit', kill))
}
