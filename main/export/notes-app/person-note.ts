import { MainTexts, mainText } from '../../texts/main-text.ts'

/** The user may have changed the language since the note was begun. */
const HEADINGS = Object.values(MainTexts).map(({ obsidian }) => `## ${obsidian.meetings}`)

/** Only ever adds one line, the newest first: the rest of the note is the user's. */
export function addPersonMeetingLink(
  existing: string | null,
  name: string,
  link: string,
  meta: string,
): string {
  const heading = `## ${mainText('obsidian.meetings')}`
  const entry = `- ${link} — ${meta}`
  if (existing === null) return `# ${name}\n\n${heading}\n\n${entry}\n`
  if (existing.includes(link)) return existing
  const lines = existing.split('\n')
  const at = lines.findIndex(line => HEADINGS.includes(line.trim()))
  if (at < 0) return `${existing}${existing.endsWith('\n') ? '' : '\n'}\n${heading}\n\n${entry}\n`
  return lines.toSpliced(at + (lines[at + 1]?.trim() === '' ? 2 : 1), 0, entry).join('\n')
}
