const FOLLOW_MS = 30_000

/** Node.js reads the computer's time zone once; after a flight "tomorrow" would be the wrong day. */
export function followTimeZone(): void {
  if (process.env.TZ !== undefined) return
  // makes it read the zone again
  setInterval(() => delete process.env.TZ, FOLLOW_MS).unref()
}
