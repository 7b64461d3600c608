/** A line that can't be printed, because the disk is full or the terminal is gone, must not end the program. */
export function surviveFailedPrints(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
}
