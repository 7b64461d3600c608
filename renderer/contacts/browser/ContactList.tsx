/*
 * Lists the contacts in sections by kind, with the removed ones in a fold-out of their own.
 * Contacts are cut into lines of one or two, according to the window's width, and each section
 * draws its lines through a virtual list. The overviews arrive separately, keyed by entity id, and
 * add to a row what the contact itself does not hold; a row without one still works.
 */
import { useMemo } from 'react'
import { firstAttribute } from '../../../common/identity/entities.ts'
import type { EntityOverview } from '../../../common/memory/views.ts'
import { useMediaQuery } from '../../kit/behaviour/media-query.ts'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { TextLink } from '../../memory/display/Links.tsx'
import { MutedNote } from '../../memory/display/Sections.tsx'
import { openEntity, openMeeting } from '../../store/navigation.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatRelativeDay } from '../../texts/relative-day.ts'
import { EntityAvatar, groupText } from '../EntityAvatar.tsx'
import type { Contact } from '../model/contact-rows.ts'
import styles from './VaultBrowser.module.css'

const ROW_HEIGHT = 64
/**
 * Sets the order of the sections, and which kinds have one.
 */
const kinds = ['person', 'org', 'tool'] as const

export function ContactList({
  contacts,
  overviews,
}: {
  contacts: Contact[]
  overviews: ReadonlyMap<string, EntityOverview>
}) {
  const t = useTranslate()
  // The same number cuts the lines and reaches the stylesheet as --columns, so the grouping and
  // the layout must go on sharing it.
  const columns = useMediaQuery('(min-width: 1100px)') ? 2 : 1
  // Regroups when the contacts or the number of columns change, not when only the overviews do.
  const sections = useMemo(
    () =>
      kinds.map(kind => {
        const ofKind = contacts.filter(({ entity }) => entity.kind === kind)
        // Five contacts in two columns get the line numbers 0, 0, 1, 1 and 2, so the lines hold
        // two, two and one. The count is kept apart because it is of contacts, not lines; at zero
        // the section is left out.
        return {
          kind,
          count: ofKind.length,
          lines: [...Map.groupBy(ofKind, (_, i) => Math.floor(i / columns)).values()],
        }
      }),
    [contacts, columns],
  )
  // A line has no identity of its own, so its position is its key. Within a line the entity id is
  // the key, which gives a contact that moves into another's place a fresh row.
  return sections.map(
    ({ kind, count, lines }) =>
      count > 0 && (
        <section
          key={kind}
          aria-label={t(groupText(kind))}
          style={{ '--columns': columns } as React.CSSProperties}
        >
          <h2 className={`${layout.label} ${styles.heading}`}>{t(groupText(kind))}</h2>
          <VirtualList
            items={lines}
            itemKey={(_, i) => i}
            height={ROW_HEIGHT}
            overscan={3}
            rowClassName={styles.line}
          >
            {line =>
              line.map(contact => (
                <ContactRow
                  key={contact.entity.id}
                  contact={contact}
                  overview={overviews.get(contact.entity.id)}
                />
              ))
            }
          </VirtualList>
        </section>
      ),
  )
}

/** One line until it is opened; a search opens it. */
export function HiddenContacts({ contacts, open }: { contacts: EntityOverview[]; open: boolean }) {
  // The parent passes open during a search, since a match inside a closed fold-out would go
  // unnoticed.
  const t = useTranslate()
  // Avoids a heading that announces zero contacts.
  if (contacts.length === 0) return null
  return (
    <details open={open} className={styles.hidden}>
      <summary className={`${layout.label} ${styles.heading}`}>
        {t('vaultBrowser.hidden', { n: contacts.length })}
      </summary>
      {contacts.map(({ id, name, subtitle }) => (
        <div key={id} className={layout.wrap}>
          <TextLink className={layout.strong} onClick={() => openEntity(id)}>
            {name}
          </TextLink>
          {subtitle && <MutedNote>{subtitle}</MutedNote>}
        </div>
      ))}
    </details>
  )
}

/**
 * Opens the contact from its main button and the last meeting from a link beside it. The two are
 * siblings because a button may not contain another interactive element.
 */
function ContactRow({
  contact: { entity, lastMet, meetingCount, isSelf },
  overview,
}: {
  contact: Contact
  overview: EntityOverview | undefined
}) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Joins whichever parts exist: "Editor" and "Acme" give "Editor · Acme", and a missing one
  // leaves no stray separator.
  const job = [firstAttribute(entity, 'role'), firstAttribute(entity, 'org', 'organization')]
    .filter(Boolean)
    .join(' · ')
  // Uses || and not ??, so an empty subtitle falls back to the job as well. If both are empty, the
  // line and the description are left out.
  const subtitle = overview?.subtitle || job
  // Counts are shown when above zero. Pending proposals and open commitments need an overview, and
  // commitments are also left off the user's own entry. Without a last meeting, a person is marked
  // as never met, while an organization or tool shows nothing there.
  return (
    <div className={styles.contact}>
      <button
        type="button"
        className={styles.open}
        aria-label={entity.name}
        aria-description={subtitle || undefined}
        onClick={() => openEntity(entity.id)}
      >
        <EntityAvatar entity={entity} initials={false} />
        <span className={styles.about}>
          <span className={styles.name}>
            <bdi className={layout.oneLine}>{entity.name}</bdi>
            {isSelf && <Tag tone="accent">{t('vault.you')}</Tag>}
            {overview && overview.pendingProposals > 0 && (
              <Tag tone="accent">{t('memory.projects.pending', { n: overview.pendingProposals })}</Tag>
            )}
          </span>
          {subtitle && <span className={layout.oneLine}>{subtitle}</span>}
          {overview?.relationSummary && <span className={layout.oneLine}>{overview.relationSummary}</span>}
        </span>
      </button>
      <div className={styles.figures}>
        {lastMet ? (
          <TextLink
            className={styles.lastMet}
            aria-label={t('person.openMeeting')}
            title={lastMet.meeting.title}
            onClick={() => openMeeting(lastMet.meeting.id)}
          >
            {formatRelativeDay(lastMet.meeting.date, lang, t)}
          </TextLink>
        ) : (
          entity.kind === 'person' && <span>{t('vaultBrowser.neverMet')}</span>
        )}
        {meetingCount > 0 && (
          <span>
            {t(meetingCount === 1 ? 'vaultBrowser.meetingCountOne' : 'vaultBrowser.meetingCount', {
              n: meetingCount,
            })}
          </span>
        )}
        {overview && overview.openCommitments > 0 && !isSelf && (
          <span className={layout.accent}>
            {t('memory.contacts.openCommitments', { n: overview.openCommitments })}
          </span>
        )}
      </div>
    </div>
  )
}
