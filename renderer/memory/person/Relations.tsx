import { Plus, Trash2, UserCheck } from 'lucide-react'
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryRelation } from '../../../common/memory/records.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip, Tag } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import layout from '../display/layout.module.css'
import { MutedNote } from '../display/Sections.tsx'
import { relationLabelText, useValidityRangeText } from '../display/texts.ts'
import { RelationForm } from './RelationForm.tsx'

interface RelationsProps {
  relations: MemoryRelation[]
  entityId: string
}

/** How the user knows the entity. */
export function SelfRelationChips({ relations, entityId }: RelationsProps) {
  const t = useTranslate()
  /** A relation's id, or "new". */
  const [open, setOpen] = useState<string | null>(null)
  const withUser = relations.filter(
    ({ status, fromId, toId }) => status === 'active' && [fromId, toId].includes(SELF_ID),
  )
  const toggle = (id: string) => ({
    'aria-expanded': open === id,
    onClick: () => setOpen(open === id ? null : id),
  })
  const edited = withUser.find(({ id }) => id === open)
  return (
    <>
      <div className={layout.wrap}>
        {withUser.map(relation => (
          <Chip
            key={relation.id}
            tone={relation.sticky ? 'accent' : undefined}
            icon={relation.sticky ? UserCheck : undefined}
            title={
              relation.contextName ? t('memory.common.inContext', { name: relation.contextName }) : undefined
            }
            {...toggle(relation.id)}
          >
            {[relationLabelText(relation, t), relation.contextName].filter(Boolean).join(' · ')}
          </Chip>
        ))}
        {entityId !== SELF_ID && (
          <Chip icon={Plus} {...toggle('new')}>
            {t('memory.relation.add')}
          </Chip>
        )}
      </div>
      {(edited || open === 'new') && (
        <RelationForm key={open} entityId={entityId} relation={edited} onClose={() => setOpen(null)} />
      )}
    </>
  )
}

/** Every relation but employment, which has its own section. */
export function RelationList({ relations, entityId, name }: RelationsProps & { name: string }) {
  const t = useTranslate()
  const shown = relations.filter(({ type }) => type !== 'works_at')
  if (shown.length === 0) return <MutedNote>{t('memory.person.relationshipsEmpty', { name })}</MutedNote>
  return shown.map(relation => <RelationRow key={relation.id} relation={relation} entityId={entityId} />)
}

function RelationRow({ relation, entityId }: { relation: MemoryRelation; entityId: string }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const validity = useValidityRangeText()(relation.validFrom, relation.validTo, lang)
  const [editing, setEditing] = useState(false)
  const { id, status, role, contextName } = relation
  const [otherId, otherName] =
    relation.fromId === entityId ? [relation.toId, relation.toName] : [relation.fromId, relation.fromName]
  return (
    <>
      <div className={layout.fields}>
        <div className={classNames(layout.wrap, status !== 'active' && layout.dimmed)}>
          <Chip
            title={t('memory.relation.rename')}
            aria-expanded={editing}
            onClick={() => setEditing(!editing)}
          >
            {relationLabelText(relation, t)}
          </Chip>
          <bdi className={layout.strong}>
            {otherId === SELF_ID ? t('memory.relation.withYou') : otherName}
          </bdi>
          {role && <MutedNote>{role}</MutedNote>}
          {contextName && <MutedNote>{t('memory.common.inContext', { name: contextName })}</MutedNote>}
          {validity && <MutedNote>{validity}</MutedNote>}
          {status === 'ended' && <Tag>{t('memory.relation.ended')}</Tag>}
          <OriginBadge origin={relation.sticky ? 'user_stated' : relation.origin} />
        </div>
        <div className={layout.actions}>
          {status === 'active' && (
            <Button
              type="button"
              variant="ghost"
              size="xs"
              onClick={() => changeMemory(MemoryApi.endRelation({ id }))}
            >
              {t('memory.relation.end')}
            </Button>
          )}
          <IconButton
            icon={Trash2}
            variant="dangerSoft"
            label={t('memory.common.delete')}
            onClick={() => changeMemory(MemoryApi.deleteRelation(id))}
          />
        </div>
      </div>
      {editing && <RelationForm entityId={entityId} relation={relation} onClose={() => setEditing(false)} />}
    </>
  )
}
