/*
 * Waits for the import event on the window and opens the file picker through the bridge.
 */
import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { showToast } from '../kit/toast.ts'
import { useTranslate } from '../texts/language.tsx'
import { IMPORT_REQUEST_EVENT } from './import-request.ts'

/** Always mounted and never seen: any view may ask for an import. */
export function ImportMeeting() {
  const t = useTranslate()
  useEffect(() => {
    const pick = () =>
      void bridge()
        ?.import.pickFile()
        .catch(() => showToast(t('fileImport.importFailed'), 'error'))
    window.addEventListener(IMPORT_REQUEST_EVENT, pick)
    // Must be given the same function that was added; otherwise each change of language would
    // leave another listener, and one request would open several pickers.
    return () => window.removeEventListener(IMPORT_REQUEST_EVENT, pick)
  }, [t])
  return null
}
