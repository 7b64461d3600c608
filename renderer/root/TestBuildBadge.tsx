import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import styles from './TestBuildBadge.module.css'

/** For those who test, hence in English only. */
const speakerEngineLabels: Record<string, string> = {
  starting: 'Speakers: on-device (loading)',
  on: 'Speakers: on-device',
  failed: 'Speakers: cloud (on-device failed)',
}

function isTestEnvironment(): boolean {
  return bridge()?.tavrineEnv === 'test'
}

/** Marks a window that runs in the test environment, so that nobody takes it for the real one. */
export function TestBuildBadge() {
  return isTestEnvironment() ? <Badge /> : null
}

function Badge() {
  const [engine, setEngine] = useState('off')
  useEffect(() => bridge()?.stt.onSpeakerEngine(event => setEngine(event.state)), [])
  return (
    <div role="img" aria-label="Tavrine Test" className={styles.badge}>
      TEST
      {speakerEngineLabels[engine] && <span className={styles.engine}>· {speakerEngineLabels[engine]}</span>}
    </div>
  )
}
