import { useEffect, useState } from 'react'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'

/** The signed-in account's address, read once; null until then and where there is none. */
export function useAccountEmail(): string | null {
  const [email, setEmail] = useState<string | null>(null)
  useEffect(() => {
    void answerOf(bridge()?.auth.getState()).then(answer =>
      setEmail((answer.success && answer.data?.email) || null),
    )
  }, [])
  return email
}
