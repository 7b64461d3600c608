/*
 * Asks before a meeting is deleted, then deletes it, reloads the list and reports what went wrong.
 * The deletion runs outside the component, since the dialog is closed before it begins.
 */
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { ConfirmDialog } from '../kit/ConfirmDialog.tsx'
import { showToast } from '../kit/toast.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason, refusalText } from '../texts/refusal.ts'
import { shownTitle } from '../texts/shown-title.ts'

export function DeleteMeetingDialog({
  meeting,
  onClose,
}: {
  meeting: MeetingIndexEntry
  onClose: () => void
}) {
  const t = useTranslate()
  return (
    <ConfirmDialog
      title={t('listItem.deleteTitle')}
      body={t('listItem.deleteBody', { title: shownTitle(meeting.title) })}
      confirmLabel={t('common.delete')}
      onConfirm={() => {
        onClose()
        void deleteMeeting(meeting.id)
      }}
      onClose={onClose}
    />
  )
}

async function deleteMeeting(id: string): Promise<void> {
  // The list is reloaded whatever the answer was, and before any message appears.
  const result = await resultOf(bridge()?.files.deleteMeeting(id))
  await reloadMeetings()
  // With files left behind the meeting still counts as removed: the user is told why, and the
  // selection is cleared as after a full success.
  const isRemoved = result.success || result.code === 'files_left_behind'
  if (!isRemoved) return showToast(refusalText('failures.deleteMeeting', result), 'error')
  if (!result.success) showToast(failureReason(result))
  // Read after the waiting, because the user may have selected another meeting meanwhile; that
  // selection must stay.
  const { selectedMeetingId, setSelectedMeetingId } = useMeetingStore.getState()
  if (selectedMeetingId === id) setSelectedMeetingId(null)
}
