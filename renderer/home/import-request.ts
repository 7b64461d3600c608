export const IMPORT_REQUEST_EVENT = 'tavrine-import-meeting-request'

/** Asks the always-mounted import to open its file picker, from any view. */
export function requestMeetingImport(): void {
  window.dispatchEvent(new Event(IMPORT_REQUEST_EVENT))
}
