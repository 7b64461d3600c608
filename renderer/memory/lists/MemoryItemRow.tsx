/*
 * Shows one remembered statement with its origin, validity and evidence, and lets the user reword,
 * retract or delete it. The row swaps between display and WordingEditor, with the draft held here
 * rather than in the editor. Rewording and the three ways of removal share one busy state, which
 * disables saving and the removal buttons while a request runs.
 */
import { CircleX, History, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { Undoable } from '../../../common/memory/edits.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { useFocusBack } from '../../kit/behaviour/focus-back.ts'
import { useBusy } from '../../kit/busy.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, changeUndoably } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import { EvidenceLink } from '../display/Links.tsx'
import { useValidityRangeText } from '../display/texts.ts'
import { WordingEditor } from './WordingEditor.tsx'

/** One thing that the memory holds, and the ways to correct it. */
export function MemoryItemRow({ item }: { item: MemoryItem }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const validity = useValidityRangeText()(item.validFrom, item.validTo, lang)
  const [editing, setEditing] = useState(false)
  // Null means that nothing was typed, so the editor starts from the stored statement. Cancelling
  // just closes the editor: a draft outlives it and is there again when editing resumes. An
  // emptied text is '' and not null, so it stays empty.
  const [draft, setDraft] = useState<string | null>(null)
  const [busy, run] = useBusy()
  const focusBack = useFocusBack()
  const { id } = item
  const text = draft ?? item.statement
  // Evidence from a meeting is preferred; failing that the first entry is used, and undefined if
  // there is none. The note label below therefore shows only when no evidence names a meeting.
  const evidence = item.evidence.find(each => each.meetingId) ?? item.evidence[0]

  const reword = async () => {
    const patch = { statement: text.trim() }
    // On failure the editor stays open with the draft intact, so the user can try again. Only
    // success closes it and drops the draft, after which the row shows the item's own statement.
    if (!(await run(changeMemory(MemoryApi.updateItem({ id, patch })))).success) return
    setEditing(false)
    setDraft(null)
  }
  // The request has already been started by the click that calls this; run only tracks it. The
  // message quotes the stored statement, never an unsaved draft.
  const remove = (how: 'deleted' | 'wrong' | 'outdated', request: Promise<IpcResult<Undoable>>) =>
    run(changeUndoably(request, t(`memory.changed.${how}`, { what: item.statement })))
  // Returned after all hooks have run. The key keeps React from reusing one div for both modes,
  // since editor and row would otherwise be the same element type in the same place.
  if (editing) {
    return (
      <div key="editor" ref={focusBack.field}>
        <WordingEditor
          value={text}
          busy={busy}
          onChange={setDraft}
          onSave={reword}
          onCancel={() => setEditing(false)}
        />
      </div>
    )
  }
  return (
    <div className={layout.row}>
      <div className={layout.grow}>
        <p>{item.statement}</p>
        <div className={layout.meta}>
          <OriginBadge origin={item.sticky ? 'user_stated' : item.origin} />
          {validity && <span>{validity}</span>}
          <EvidenceLink evidence={evidence} />
          {evidence?.noteId && !evidence.meetingId && <span>{t('memory.common.fromNote')}</span>}
        </div>
      </div>
      <div className={layout.actions}>
        <IconButton
          ref={focusBack.text}
          icon={Pencil}
          label={t('memory.person.editStatement')}
          onClick={() => setEditing(true)}
        />
        <IconButton
          icon={CircleX}
          label={t('memory.person.retractWrong')}
          disabled={busy}
          onClick={() => remove('wrong', MemoryApi.retractItem({ id, reason: 'wrong' }))}
        />
        <IconButton
          icon={History}
          label={t('memory.person.retractOutdated')}
          disabled={busy}
          onClick={() => remove('outdated', MemoryApi.retractItem({ id, reason: 'outdated' }))}
        />
        <IconButton
          icon={Trash2}
          variant="dangerSoft"
          label={t('memory.common.delete')}
          disabled={busy}
          onClick={() => remove('deleted', MemoryApi.deleteItem(id))}
        />
      </div>
    </div>
  )
}
