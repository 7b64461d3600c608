/*
 * Renders the relation sections of one entity's page. Relationships and Employments split the same
 * `relations` prop on the type `works_at`, so a relation never appears in both. Both draw their
 * rows through RelationRow, which words a relation as seen from `entityId` and keeps its own
 * editing state. Nothing here edits the list itself: adding and editing are left to RelationForm,
 * ending and deleting go through changeUndoably, and a row changes only when new props arrive.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryRelation } from '../../../common/memory/records.ts'
import { holdsToday } from '../../../common/memory/validity.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip, Tag } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { openEntity } from '../../store/navigation.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeUndoably } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import { TextLink } from '../display/Links.tsx'
import { MemorySection, MutedNote } from '../display/Sections.tsx'
import { useValidityRangeText } from '../display/texts.ts'
import { RelationForm } from './RelationForm.tsx'
import { relationWords } from './relation-words.ts'

/**
 * `entityId` is the entity whose page is open. Rows compare it with `fromId` to decide which end
 * to name, so the relations passed in should have it at one end.
 */
interface RelationsProps {
  relations: MemoryRelation[]
  entityId: string
}

/** Every relation but employment, which has its own section. */
export function Relationships({ name, ...props }: RelationsProps & { name: string }) {
  const t = useTranslate()
  const [adding, setAdding] = useState(false)
  const addButton = useRef<HTMLButtonElement>(null)
  const { entityId } = props
  // The form disappears when `adding` turns false, and keyboard focus would be lost with it, so
  // focus goes back to the button that opened it.
  const close = () => {
    setAdding(false)
    addButton.current?.focus()
  }
  // An entity other than the user's own keeps the section even when empty, because it holds the
  // add button. The user's own entity gets no such button, so an empty section would offer nothing
  // and is left out.
  const relations = props.relations.filter(({ type }) => type !== 'works_at')
  if (entityId === SELF_ID && relations.length === 0) return null
  return (
    <MemorySection
      title={t('memory.person.relationships')}
      empty={relations.length === 0 && !adding && t('memory.person.relationshipsEmpty', { name })}
      action={
        entityId !== SELF_ID && (
          <Chip
            ref={addButton}
            icon={Plus}
            aria-expanded={adding}
            className={layout.end}
            onClick={() => setAdding(!adding)}
          >
            {t('memory.relation.add')}
          </Chip>
        )
      }
    >
      {adding && <RelationForm entityId={entityId} onClose={close} />}
      {relations.map(relation => (
        <RelationRow key={relation.id} {...props} relation={relation} />
      ))}
    </MemorySection>
  )
}

/**
 * Both halves are needed: an active relation whose dates don't cover today is not current, and
 * neither is an ended one whose dates do.
 */
const isCurrent = (relation: MemoryRelation) => relation.status === 'active' && holdsToday(relation)

/** Where a person worked and works, or who works for an organisation. */
export function Employments({ title, ...props }: RelationsProps & { title: string }) {
  const jobs = props.relations.filter(({ type }) => type === 'works_at')
  if (jobs.length === 0) return null
  // The date a job is ranked by is its end, else its start, else an empty string, which sorts
  // last. Current jobs come first whatever their dates; the subtraction gives 0 for two of a kind,
  // and only then do the dates decide, newest first. Of two past jobs, one that ended in 2021
  // comes before one that ended in 2019. The dates are compared as text, so they must be in a form
  // that sorts that way, and toSorted leaves the prop's array alone.
  const latest = ({ validFrom, validTo }: MemoryRelation) => validTo ?? validFrom ?? ''
  return (
    <MemorySection title={title}>
      {jobs
        .toSorted((a, b) => Number(isCurrent(b)) - Number(isCurrent(a)) || latest(b).localeCompare(latest(a)))
        .map(job => (
          <RelationRow key={job.id} {...props} relation={job} />
        ))}
    </MemorySection>
  )
}

function RelationRow({
  relation,
  entityId,
}: Omit<RelationsProps, 'relations'> & { relation: MemoryRelation }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const validity = useValidityRangeText()(relation.validFrom, relation.validTo, lang)
  const [editing, setEditing] = useState(false)
  const chip = useRef<HTMLButtonElement>(null)
  // As with the add form, focus returns to the chip that opened the editor, since the focused
  // field goes away with the form.
  const close = () => {
    setEditing(false)
    chip.current?.focus()
  }
  const { id, type, status, role, contextName, fromId, fromName, toId, toName } = relation
  // This looks at the status alone, unlike isCurrent. An active relation whose dates have run out
  // is therefore not dimmed and still offers the button that ends it.
  const isActive = status === 'active'
  // Picks the end that is not this page. For a relation from A to B, A's page links to B and B's
  // page links to A.
  const [otherId, otherName] = fromId === entityId ? [toId, toName] : [fromId, fromName]
  // The user's own entity is shown by a translated phrase instead of its stored name; the link
  // still opens it by `otherId`.
  const other = otherId === SELF_ID ? t('memory.relation.withYou') : otherName
  const words = relationWords(relation, entityId, t)
  // Names the relation in the messages for ending and deleting. A custom label "Mentor" that runs
  // from this page to Ben gives "Mentor → Ben".
  const what = `${words} ${other}`
  return (
    <>
      <div className={layout.fields}>
        <div className={classNames(layout.wrap, layout.grow, !isActive && layout.dimmed)}>
          <Chip
            ref={chip}
            title={t('memory.relation.rename')}
            aria-expanded={editing}
            onClick={() => setEditing(!editing)}
          >
            {words}
          </Chip>
          <TextLink className={layout.strong} onClick={() => openEntity(otherId)}>
            {other}
          </TextLink>
          {role && <MutedNote>{role}</MutedNote>}
          {contextName && <MutedNote>{t('memory.common.inContext', { name: contextName })}</MutedNote>}
          {type === 'works_at' && isCurrent(relation) && (
            <Tag tone="accent">{t('memory.person.current')}</Tag>
          )}
          {validity && <MutedNote>{validity}</MutedNote>}
          {status === 'ended' && <Tag>{t('memory.relation.ended')}</Tag>}
          <OriginBadge origin={relation.sticky ? 'user_stated' : relation.origin} />
        </div>
        <div className={layout.actions}>
          {isActive && (
            <Button
              variant="ghost"
              size="xs"
              onClick={() =>
                changeUndoably(MemoryApi.endRelation({ id }), t('memory.changed.ended', { what }))
              }
            >
              {t('memory.relation.end')}
            </Button>
          )}
          <IconButton
            icon={Trash2}
            variant="dangerSoft"
            label={t('memory.common.delete')}
            onClick={() =>
              changeUndoably(MemoryApi.deleteRelation(id), t('memory.changed.deleted', { what }))
            }
          />
        </div>
      </div>
      {editing && <RelationForm entityId={entityId} relation={relation} onClose={close} />}
    </>
  )
}
