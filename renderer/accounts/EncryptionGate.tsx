import { useLayoutEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './EncryptionGate.module.css'
import { followEncryption, useEncryptionStore } from './encryption-store.ts'
import { GateScreen, SignOut } from './GateScreen.tsx'
import { encryptionGateStep } from './gate-step.ts'
import { RecoveryCodeCeremony } from './RecoveryCodeCeremony.tsx'
import { UnlockCard } from './UnlockCard.tsx'
import { useUnlock } from './use-unlock.ts'

/**
 * Stands before everything while the account's meetings can't be opened here, and shows a new recovery code. It is
 * also the one that keeps `useEncryptionStore` true.
 */
export function EncryptionGate() {
  const { status, pendingCode, refresh } = useEncryptionStore()
  useLayoutEffect(followEncryption, [])
  const unlock = useUnlock(status)

  // signed out with a recording still running: nothing here could be unlocked, and it must be possible to stop it
  if (!status || !unlock.signedIn) return null
  const step = encryptionGateStep(status, pendingCode !== null)
  if (step === 'none') return null
  if (step === 'ceremony') {
    return (
      <RecoveryCodeCeremony
        key={pendingCode}
        code={pendingCode ?? ''}
        onConfirm={async () => {
          await resultOf(bridge()?.e2ee.confirmRecoverySaved())
          await refresh()
        }}
      />
    )
  }
  // the user's own try keeps its card, and what was typed there, on the screen
  if (step === 'handoff' || (status.unlocking && !unlock.busy)) return <Waiting />
  if (step === 'mismatch') return <Stopped />
  if (step === 'retry') return <TryAgain />
  return <UnlockCard step={step} status={status} unlock={unlock} />
}

function Waiting() {
  const t = useTranslate()
  return (
    <GateScreen
      title={
        <span className={styles.waiting}>
          <Spinner />
          {t('auth.handoffFinishing')}
        </span>
      }
    />
  )
}

function Stopped() {
  const t = useTranslate()
  return (
    <GateScreen title={t('keyModes.mismatchTitle')} text={t('keyModes.mismatchBody')}>
      <SignOut />
    </GateScreen>
  )
}

function TryAgain() {
  const t = useTranslate()
  const [busy, run] = useBusy()
  const retry = () => run(resultOf(bridge()?.e2ee.retryUnlock()).then(useEncryptionStore.getState().refresh))
  return (
    <GateScreen title={t('keyModes.stdRetryTitle')} text={t('keyModes.stdRetryBody')}>
      <Button type="button" disabled={busy} onClick={retry}>
        {busy && <Spinner />}
        {t(busy ? 'keyModes.stdRetrying' : 'keyModes.stdRetry')}
      </Button>
      <SignOut />
    </GateScreen>
  )
}
