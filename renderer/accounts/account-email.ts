import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'

/** The signed-in account's address, read once; null until then and where there is none. */
export function useAccountEmail(): string | null {
  const [email, setEmail] = useState<string | null>(null)
  useEffect(() => {
    void resultOf(bridge()?.auth.getState()).then(result =>
      setEmail((result.success && result.data?.email) || null),
    )
  }, [])
  return email
}
