import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { type RecordingState, useMeetingStore } from '../store/meeting-store.ts'

/** Signing out never takes a running recording off the screen. */
export function shouldShowSignIn(signedIn: boolean, recordingState: RecordingState): boolean {
  return !signedIn && recordingState === 'idle'
}

/** Null until the main process answered; the meeting list follows every change of account. */
export function useAccount(): { signedIn: boolean; userId: string | null } | null {
  const [account, setAccount] = useState<{ signedIn: boolean; userId: string | null } | null>(null)
  useEffect(() => {
    const auth = bridge()?.auth
    void auth
      ?.getState()
      .catch(() => null)
      .then(answer => {
        const state = answer?.success ? answer.data : null
        setAccount({ signedIn: state?.signedIn === true, userId: state?.userId ?? null })
      })
    void reloadMeetings()
    return auth?.onChanged(({ signedIn, userId }) => {
      setAccount({ signedIn, userId })
      if (signedIn) void reloadMeetings()
      else useMeetingStore.getState().setMeetings([])
    })
  }, [])
  return account
}
