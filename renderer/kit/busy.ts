import { useState } from 'react'

/** For a control that is disabled while its request runs. */
export function useBusy(): [busy: boolean, run: <Result>(work: Promise<Result>) => Promise<Result>] {
  const [running, setRunning] = useState(0)
  const run = <Result>(work: Promise<Result>) => {
    setRunning(count => count + 1)
    return work.finally(() => setRunning(count => count - 1))
  }
  return [running > 0, run]
}
