/*
 * Shows what the memory holds about one participant, either as a short list or, once expanded, in
 * all its groups. Both forms draw memory items through briefItems, so an item looks the same in
 * each. Only the expanded state is kept here, and as the parent uses the speaker's id as key, it
 * outlasts a new briefing.
 */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { BriefingParticipant } from '../../../common/memory/live.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { dotted } from '../../answers/passage-preview.ts'
import { Tag } from '../../kit/Chip.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { useShortDate } from '../../memory/display/Links.tsx'
import { BriefListSection, Bullets, MemorySection, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'

const COLLAPSED_ITEMS = 2

export function ParticipantBrief({ brief }: { brief: BriefingParticipant }) {
  const t = useTranslate()
  const [expanded, setExpanded] = useState(false)
  const { name, identityLine, howYouKnow, openCommitments, unresolved, relevantItems } = brief
  // The order sets the priority: one open commitment and three unresolved items give the
  // commitment and the first unresolved one. Relevant items get in only when the two lists before
  // them hold fewer than two together.
  const first = [...openCommitments, ...unresolved, ...relevantItems].slice(0, COLLAPSED_ITEMS)
  // Changes, past discussions, shared projects and connections have no place in the short form;
  // they appear only when expanded.
  return (
    <MemorySection
      title={name}
      help={identityLine}
      action={
        <IconButton
          icon={expanded ? ChevronUp : ChevronDown}
          label={t(expanded ? 'memory.live.showLess' : 'memory.live.showMore')}
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        />
      }
    >
      {howYouKnow && (
        <div>
          <SectionLabel>{t('memory.live.howYouKnow', { name })}</SectionLabel>
          <p>{howYouKnow}</p>
        </div>
      )}
      {expanded ? <AllGroups brief={brief} /> : first.length > 0 && <Bullets items={briefItems(first)} />}
    </MemorySection>
  )
}

function AllGroups({ brief }: { brief: BriefingParticipant }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // Pairs of title and items let groups of plain texts and of elements go through the same drawing
  // below. Their order here is the order on screen, and each title must differ from the others,
  // since it also serves as the key.
  const groups: Array<[title: string, items: ReactNode[]]> = [
    [t('memory.live.changes'), brief.changes],
    [t('memory.live.openCommitments'), briefItems(brief.openCommitments)],
    [t('memory.live.unresolved'), briefItems(brief.unresolved)],
    [t('memory.live.relevant'), briefItems(brief.relevantItems)],
    [
      t('memory.live.lastTime'),
      brief.lastDiscussions.map(({ title, date, gist }) => dotted(title, shortDate(date), gist)),
    ],
    [
      t('memory.live.sharedProjects'),
      brief.sharedProjects.map(({ id, name, relevant }) =>
        relevant ? <strong key={id}>{name}</strong> : name,
      ),
    ],
    [t('memory.live.connected'), brief.connectedParticipants.map(({ name, reason }) => dotted(name, reason))],
  ]
  // An empty group yields false, which React doesn't draw, so no heading stands without items.
  return groups.map(
    ([title, items]) => items.length > 0 && <BriefListSection key={title} title={title} items={items} />,
  )
}

function briefItems(items: MemoryItem[]): ReactNode[] {
  return items.map(item => <BriefItem key={item.id} item={item} />)
}

function BriefItem({ item: { statement, commitmentState, dueDate } }: { item: MemoryItem }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // An overdue commitment is tagged without its date, an open one only if it has a due date, and
  // any other state gets no tag.
  return (
    <>
      {statement} {commitmentState === 'overdue' && <Tag tone="warn">{t('memory.commitment.overdue')}</Tag>}
      {commitmentState === 'open' && dueDate && (
        <Tag>{t('memory.commitment.due', { date: shortDate(dueDate) })}</Tag>
      )}
    </>
  )
}
