import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { IMPORT_REQUEST_EVENT } from '../home/import-request.ts'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { showToast } from '../kit/toast.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import { FileImportDialog } from './FileImportDialog.tsx'

/** Always mounted, and unseen until a file is picked: any view may ask for an import. */
export function ImportMeeting() {
  const [path, setPath] = useState<string | null>(null)
  useWindowEvent(IMPORT_REQUEST_EVENT, async () => {
    // another pick would take the file away from an open import
    if (path) return
    const picked = await resultOf(bridge()?.import.pickFile())
    if (picked.success) setPath(picked.data)
    else showToast(translateNow('fileImport.importFailed'), 'error')
  })
  useEffect(() => {
    if (path)
      return () =>
        void bridge()
          ?.import.releaseFile(path)
          .catch(() => {})
  }, [path])

  async function open(meetingId: string): Promise<void> {
    await reloadMeetings()
    useMeetingStore.getState().openMeetingReview(meetingId, 'home')
    setPath(null)
  }
  return path && <FileImportDialog path={path} onClose={() => setPath(null)} onImported={open} />
}
