import type { Utterance } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { type LineCorrection, LineEditor } from '../speakers/LineEditor.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'

interface LiveLineEditorProps {
  /** As it was when the user began to correct it. */
  line: Utterance
  onEnd: (id: string) => void
}

export function LiveLineEditor({ line, onEnd }: LiveLineEditorProps) {
  const speakers = useMeetingStore(store => store.speakers)
  return (
    <LineEditor
      text={line.text}
      speakerId={line.speaker_id}
      speakers={speakers}
      onCancel={() => onEnd(line.id)}
      onSave={correction => {
        correctLine(line, correction)
        onEnd(line.id)
      }}
    />
  )
}

/** The copy that survives a crash gets the correction, too. */
function correctLine({ id, text: shown }: Utterance, { text, speakerId }: LineCorrection): void {
  const { editLiveLine, meetingId } = useMeetingStore.getState()
  // the recogniser may have improved a text that the user left alone
  const corrected = editLiveLine(id, {
    ...(text === shown ? {} : { text }),
    ...(speakerId === undefined ? {} : { speakerId }),
  })
  if (corrected && meetingId) bridge()?.files.appendPartialUtterance(meetingId, corrected)
}
