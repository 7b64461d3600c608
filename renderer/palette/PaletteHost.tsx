import { useEffect, useMemo, useState } from 'react'
import { resolveEntityId } from '../../common/identity/resolve-entity.ts'
import { hiddenContactNamed } from '../contacts/hidden-contact.ts'
import { saveVaultEdit } from '../contacts/vault-edit.ts'
import { isComposing } from '../kit/composing.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useVault } from '../store/vault.ts'
import { useTranslate } from '../texts/language.tsx'
import { shownTitle } from '../texts/shown-title.ts'
import { paletteActions } from './actions.ts'
import { CommandPalette, type PaletteOption } from './CommandPalette.tsx'
import type { PaletteItem } from './ranking.ts'

/** Opens the command palette on Ctrl+K or Cmd+K. */
export function PaletteHost() {
  const t = useTranslate()
  const [open, setOpen] = useState(false)
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== 'k' || isComposing(event)) return
      event.preventDefault()
      setOpen(true)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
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
  const { data: store } = useVault()
  const meetings = useMeetingStore(state => state.meetings)
  const items = useMemo(
    (): PaletteItem[] => [
      ...Object.values(store?.entities ?? {})
        .filter(({ kind }) => kind === 'person')
        .map(
          ({ id, name, aliases, meetingIds, attendedMeetingIds = [] }): PaletteItem => ({
            kind: 'person',
            id,
            label: name,
            keywords: aliases,
            usageCount: Math.max(meetingIds.length, attendedMeetingIds.length),
          }),
        ),
      ...meetings.map(
        (meeting): PaletteItem => ({
          kind: 'meeting',
          id: meeting.id,
          label: shownTitle(meeting, t),
          keywords: meeting.languages_detected,
        }),
      ),
      ...Object.entries(paletteActions).map(
        ([id, { label }]): PaletteItem => ({ kind: 'action', id, label: t(label) }),
      ),
    ],
    [store, meetings, t],
  )
  return <CommandPalette items={items} canCreate={store !== undefined} onChoose={choose} onClose={onClose} />
}

async function choose({ kind, id }: PaletteOption): Promise<void> {
  const { currentView, openPerson, openMeetingReview } = useMeetingStore.getState()
  if (kind === 'person') openPerson(id, currentView)
  else if (kind === 'meeting') openMeetingReview(id, currentView)
  else if (kind === 'action') paletteActions[id]?.run()
  else {
    const store = await saveVaultEdit([{ op: 'upsertEntity', kind: 'person', name: id }])
    const createdId = store && (resolveEntityId(store, id, 'person') ?? (await hiddenContactNamed(id)))
    if (createdId) openPerson(createdId, currentView)
  }
}
