import { PlainView } from '../root/PlainView.tsx'

export function NeedsSpeakersPage() {
  return <PlainView title="needsSpeakers.title" text="needsSpeakers.allSetDesc" />
}
