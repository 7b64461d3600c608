/*
 * Mounts the command palette on demand and carries out what is chosen in it. While it is open,
 * vault persons, meetings and the entries of paletteActions are flattened into one list of items,
 * which CommandPalette receives along with a test for whether a typed name may be created. A
 * choice comes back to choose, which opens a person or meeting, runs an action, or saves a new
 * person first and then opens it.
 */
import { useCallback, useMemo, useState } from 'react'
import { firstAttribute, JOB_ATTRIBUTES } from '../../common/identity/entities.ts'
import { resolveEntityId } from '../../common/identity/resolve-entity.ts'
import { isCommand } from '../bridge/browser-controls.ts'
import { saveVaultEdit } from '../contacts/change-vault.ts'
import { hiddenContactNamed } from '../contacts/hidden-contact.ts'
import { isComposing } from '../kit/behaviour/composing.ts'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useVault } from '../store/vault.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import { paletteActions } from './actions.ts'
import { CommandPalette, type PaletteOption } from './CommandPalette.tsx'
import type { PaletteItem } from './ranking.ts'

/** Opens the command palette on Ctrl+K or Cmd+K. */
export function PaletteHost() {
  const t = useTranslate()
  const [open, setOpen] = useState(false)
  useWindowEvent('keydown', event => {
    // A key pressed during input method composition belongs to the text being composed, so it must
    // not open the palette.
    if (!isCommand(event, 'k') || isComposing(event)) return
    // Keeps the browser from also acting on the shortcut itself.
    event.preventDefault()
    setOpen(true)
  })
  return (
    <>
      <button type="button" tabIndex={-1} className="for-screen-readers" onClick={() => setOpen(true)}>
        {t('command.openLabel')}
      </button>
      {open && <OpenPalette onClose={() => setOpen(false)} />}
    </>
  )
}

function OpenPalette({ onClose }: { onClose: () => void }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // The store is undefined until the vault has loaded; the list then has no persons, and canCreate
  // refuses each name because duplicates cannot be ruled out yet.
  const { data: store } = useVault()
  const meetings = useMeetingStore(state => state.meetings)
  const items = useMemo(
    (): PaletteItem[] => [
      ...Object.values(store?.entities ?? {})
        .filter(({ kind }) => kind === 'person')
        .map(
          (person): PaletteItem => ({
            kind: 'person',
            id: person.id,
            label: person.name,
            detail: Object.values(JOB_ATTRIBUTES)
              .map(keys => firstAttribute(person, ...keys))
              .filter(Boolean)
              .join(' · '),
            keywords: person.aliases,
            usageCount: Math.max(person.meetingIds.length, person.attendedMeetingIds?.length ?? 0),
          }),
        ),
      ...meetings.map(
        (meeting): PaletteItem => ({
          kind: 'meeting',
          id: meeting.id,
          label: shownTitle(meeting.title),
          detail: formatShortDate(meeting.date, lang),
          date: meeting.date,
          keywords: meeting.languages_detected,
        }),
      ),
      ...Object.entries(paletteActions).map(
        // in Japanese, what cleans the contacts up begins with the same word as what opens them
        ([id, { label }]): PaletteItem => ({
          kind: 'action',
          id,
          label: t(label),
          contextWeight: Number(id === 'vault'),
        }),
      ),
    ],
    [store, meetings, t, lang],
  )
  // an organisation of that name would be found instead, and nobody created
  const canCreate = useCallback(
    (name: string) =>
      store !== undefined &&
      (resolveEntityId(store, name, 'person') !== null || resolveEntityId(store, name) === null),
    [store],
  )
  // choose lives at module level and canCreate changes only with the store, so neither gets a new
  // identity on an ordinary render.
  return <CommandPalette items={items} canCreate={canCreate} onChoose={choose} onClose={onClose} />
}

async function choose({ kind, id }: PaletteOption): Promise<void> {
  const { openPerson, openMeetingReview } = useMeetingStore.getState()
  if (kind === 'person') openPerson(id)
  else if (kind === 'meeting') openMeetingReview(id)
  else if (kind === 'action') paletteActions[id]?.run()
  else {
    // For the remaining kind, id holds the name to create, not an identifier. A falsy result from
    // the save ends the matter without opening anything.
    const store = await saveVaultEdit([{ op: 'upsertEntity', kind: 'person', name: id }])
    // The edit does not return the new id, so it is looked up by name among persons, then among
    // hidden contacts if the store does not resolve it.
    const createdId = store && (resolveEntityId(store, id, 'person') ?? (await hiddenContactNamed(id)))
    if (createdId) openPerson(createdId)
  }
}
