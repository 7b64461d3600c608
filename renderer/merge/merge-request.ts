export const MERGE_MODE_EVENT = 'tavrine:merge-mode'

/** Asks the home screen to enter merge mode, once it has had a turn to mount and listen. */
export function requestMergeMode(): void {
  setTimeout(() => window.dispatchEvent(new Event(MERGE_MODE_EVENT)))
}
