/*
 * Shows which project a meeting is linked to and lets the user link or unlink projects from a
 * menu. The links come from a query, so the ticks follow stored data; only the id added last is
 * kept locally, to choose which chip to show.
 */
import { Folder, Plus } from 'lucide-react'
import { useState } from 'react'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { Menu, MenuItem } from '../../kit/Menu.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, useMemoryQuery } from '../client/query.ts'
import styles from './projects.module.css'

/** The project that a meeting belongs to, and the menu that changes it. */
export function MeetingProjectChip({ meetingId }: { meetingId: string }) {
  const t = useTranslate()
  const { data: projects } = useMemoryQuery(['listProjects'], memory => memory.listProjects())
  const { data: links } = useMemoryQuery(['meetingProjects', meetingId], memory =>
    memory.meetingProjects(meetingId),
  )
  const [addedId, setAddedId] = useState<string>()
  // Renders nothing until both queries have data, or when there are no projects. An empty list of
  // links passes, and gives the button for adding.
  if (!projects?.length || !links) return null

  const linked = projects.filter(({ id }) =>
    links.some(link => link.projectId === id && link.status === 'active'),
  )
  // With A and B linked, the chip shows A, the first in project order, unless B was just added
  // here. If the added project is not, or no longer, among the active links, the first one is
  // shown again.
  const shown = linked.find(({ id }) => id === addedId) ?? linked[0]
  const setLinked = (projectId: string, isLinked: boolean) => {
    if (isLinked) setAddedId(projectId)
    void changeMemory(MemoryApi.setMeetingProject({ meetingId, projectId, linked: isLinked }))
  }
  return (
    <>
      {shown && (
        <Chip tone="accent" icon={Folder} onClick={() => useMeetingStore.getState().openProject(shown.id)}>
          {t('memory.projects.chip', { name: shown.name })}
        </Chip>
      )}
      <Menu
        className={styles.menu}
        trigger={
          <Chip icon={shown ? undefined : Plus}>
            {t(shown ? 'memory.projects.change' : 'memory.projects.addToProject')}
          </Chip>
        }
      >
        {projects.map(project => (
          <MenuItem
            key={project.id}
            checked={linked.includes(project)}
            onSelect={() => setLinked(project.id, !linked.includes(project))}
          >
            <bdi className={layout.oneLine}>{project.name}</bdi>
          </MenuItem>
        ))}
      </Menu>
    </>
  )
}
