/*
 * Sends the meeting store's speakers to the live relay and follows their changes. One subscription
 * is shared by the whole module, so starting ends the previous one first, and stopping ends it
 * before the relay itself is stopped.
 */
import { bridge } from '../bridge/pellwyn.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

let unsubscribe: (() => void) | null = null

/** Tells the live relay who is speaking, now and whenever a speaker or a name changes. */
export function startRelayContext(meetingId: string, inPerson: boolean): void {
  unsubscribe?.()
  let sent = ''
  const send = () => {
    const { speakers: heard, resolvedParticipants } = useMeetingStore.getState()
    const speakers = heard.map(({ id, label }) => ({
      id,
      label: resolvedParticipants.get(id)?.label || label,
    }))
    const text = JSON.stringify(speakers)
    // The store may hold new objects with equal contents; comparing the text avoids sending those
    // again.
    if (text !== sent) bridge()?.live.setContext(meetingId, { inPerson, speakers })
    sent = text
  }
  send()
  unsubscribe = useMeetingStore.subscribe((now, before) => {
    if (now.speakers !== before.speakers || now.resolvedParticipants !== before.resolvedParticipants) send()
  })
}

export function stopRelay(meetingId: string | null): void {
  unsubscribe?.()
  unsubscribe = null
  bridge()?.live.stop(meetingId)
}
