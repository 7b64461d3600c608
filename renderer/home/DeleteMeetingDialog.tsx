import { useRef } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { showToast } from '../kit/toast.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { refusalText } from '../texts/refusal.ts'
import styles from './HomeScreen.module.css'
import { shownTitle } from './MeetingListRow.tsx'

export function DeleteMeetingDialog({
  meeting,
  onClose,
}: {
  meeting: MeetingIndexEntry
  onClose: () => void
}) {
  const t = useTranslate()
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open
      title={t('listItem.deleteTitle')}
      description={t('listItem.deleteBody', { title: shownTitle(meeting, t) })}
      closeLabel={t('common.close')}
      initialFocusRef={cancel}
      onClose={onClose}
    >
      <div className={styles.dialogButtons}>
        <Button ref={cancel} variant="secondary" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button
          variant="danger"
          onClick={() => {
            onClose()
            void deleteMeeting(meeting.id)
          }}
        >
          {t('common.delete')}
        </Button>
      </div>
    </ModalDialog>
  )
}

async function deleteMeeting(id: string): Promise<void> {
  const result = await resultOf(bridge()?.files.deleteMeeting(id))
  await reloadMeetings()
  if (!result.success) return showToast(refusalText('failures.deleteMeeting', result), 'error')
  const { selectedMeetingId, setSelectedMeetingId } = useMeetingStore.getState()
  if (selectedMeetingId === id) setSelectedMeetingId(null)
}
