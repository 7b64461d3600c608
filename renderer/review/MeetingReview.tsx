import { PlainView } from '../root/PlainView.tsx'

export function MeetingReview() {
  return <PlainView title="review.untitled" text="review.notFound" />
}
