import { PlainView } from '../root/PlainView.tsx'

export function LiveMeetingView() {
  return <PlainView title="meeting.transcript" text="meeting.listening" />
}
