const MARKER = '_Generating summary..._'

/** A saved meeting has this text until its summary is written. */
export const SUMMARY_PLACEHOLDER = `# Meeting Summary\n\n${MARKER}\n`

export function hasSummaryPlaceholder(summary: string): boolean {
  return summary.includes(MARKER)
}
