import { useEffect, useLayoutEffect, useState } from 'react'
import { SIGNED_OUT } from '../../common/auth.ts'
import { setAccountId } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { type RecordingState, useMeetingStore } from '../store/meeting-store.ts'

/** Signing out never takes a running recording off the screen. */
export function shouldShowSignIn(signedIn: boolean, recordingState: RecordingState): boolean {
  return !signedIn && recordingState === 'idle'
}

/**
 * Null until the main process has replied; the meeting list follows every change of account. After a sign-out the user
 * id stays that of the account which the frame was made for, because a recording may still be running in it.
 */
export function useAccount(): { signedIn: boolean; userId: string | null } | null {
  const [account, setAccount] = useState<{ signedIn: boolean; userId: string | null } | null>(null)
  useEffect(() => {
    const auth = bridge()?.auth
    const follow = ({ signedIn, userId }: { signedIn: boolean; userId: string | null }) => {
      if (userId) setAccountId(userId)
      setAccount(before => ({ signedIn, userId: userId ?? before?.userId ?? null }))
    }
    void resultOf(auth?.getState()).then(result => {
      follow((result.success && result.data) || SIGNED_OUT)
      void reloadMeetings()
    })
    return auth?.onChanged(state => {
      follow(state)
      if (state.signedIn) void reloadMeetings()
      else useMeetingStore.getState().setMeetings([])
    })
  }, [])
  useLayoutEffect(() => {
    // whoever signs in next starts at home, not in a meeting or the settings of this account
    const { state, setSelectedMeetingId, setCurrentView } = useMeetingStore.getState()
    if (state !== 'idle') return
    if (account?.signedIn === false) setAccountId(null)
    setSelectedMeetingId(null)
    setCurrentView('home')
  }, [account?.signedIn, account?.userId])
  return account
}
