/*
 * Lists the projects and offers a form to create one. ProjectsView owns the query and whether the
 * form is open; the form sends the new project and, if that succeeds, opens it through the meeting
 * store. Rows open their project the same way, so neither passes anything back to the list.
 */
import { Folder, Plus } from 'lucide-react'
import { useState } from 'react'
import type { ProjectOverview } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Tag } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import { Form } from '../../kit/Form.tsx'
import layout from '../../kit/layout.module.css'
import { EmptyState } from '../../kit/QueryState.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, useMemoryQuery } from '../client/query.ts'
import { useShortDate } from '../display/Links.tsx'
import { MemoryQueryState } from '../display/MemoryQueryState.tsx'
import { Page } from '../display/Page.tsx'
import styles from './projects.module.css'

export function ProjectsView() {
  const t = useTranslate()
  // MeetingProjectChip asks with the same key, so both read the same cached list. If the query
  // fails, the button for creating is disabled too.
  const query = useMemoryQuery(['listProjects'], memory => memory.listProjects())
  // The form exists only while this is true, so closing it drops whatever was typed. The header
  // button turns it on and off; cancelling the form turns it off.
  const [creating, setCreating] = useState(false)
  // The list is given a height of 58 for every row without looking at the project. A change to
  // ProjectRow that makes it taller or lower has to be matched there.
  return (
    <Page>
      <header className={layout.pageHeader}>
        <h1>{t('memory.projects.title')}</h1>
        <Button
          type="button"
          variant={creating ? 'secondary' : 'primary'}
          className={layout.end}
          aria-expanded={creating}
          disabled={query.isError}
          onClick={() => setCreating(!creating)}
        >
          <Plus size={16} aria-hidden />
          {t('memory.projects.create')}
        </Button>
      </header>
      {creating && <CreateProjectForm onClose={() => setCreating(false)} />}
      <MemoryQueryState query={query}>
        {projects =>
          projects.length === 0 ? (
            <EmptyState icon={Folder} text={t('memory.projects.empty')} />
          ) : (
            <VirtualList
              label={t('memory.projects.title')}
              items={projects}
              itemKey={({ id }) => id}
              height={() => 58}
            >
              {project => <ProjectRow project={project} />}
            </VirtualList>
          )
        }
      </MemoryQueryState>
    </Page>
  )
}

function CreateProjectForm({ onClose }: { onClose: () => void }) {
  const t = useTranslate()
  const [name, setName] = useState('')
  const [objective, setObjective] = useState('')
  const [busy, run] = useBusy()
  // Both texts are trimmed, and a blank objective is left out of the request: " Apollo " with an
  // objective of two spaces sends only the name "Apollo". The project opens only on success, since
  // its id comes with the reply. After a failure the form stays as it was, so the user can try
  // again.
  const create = async () => {
    const project = { name: name.trim(), ...(objective.trim() && { objective: objective.trim() }) }
    const result = await run(changeMemory(MemoryApi.createProject(project)))
    if (result.success) useMeetingStore.getState().openProject(result.data.id)
  }
  // The button is disabled during the request, which prevents a second project from a double
  // click, and while the name is blank after trimming.
  return (
    <Form className={classNames(layout.fields, styles.create)} onSubmit={create} onCancel={onClose}>
      <TextField autoFocus label={t('memory.projects.name')} value={name} onChange={setName} />
      <TextField
        label={t('memory.projects.objective')}
        placeholder={t('memory.projects.objectivePlaceholder')}
        value={objective}
        onChange={setObjective}
      />
      <Button disabled={busy || !name.trim()}>{t('memory.projects.createButton')}</Button>
    </Form>
  )
}

function ProjectRow({ project }: { project: ProjectOverview }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // `orgNames` may be empty; it then joins to an empty string, which is filtered out so that the
  // line doesn't begin with a dot. The number of meetings is shown even at 0, while open
  // commitments, open questions and pending proposals appear only above 0, which keeps quiet
  // projects short.
  const {
    id,
    name,
    status,
    orgNames,
    meetingCount,
    openCommitments,
    openQuestions,
    pendingProposals,
    lastActivityAt,
  } = project
  // The whole row is one button, so its content is built from inline elements and must not contain
  // another control.
  return (
    <button
      type="button"
      className={`${layout.opener} ${styles.project}`}
      onClick={() => useMeetingStore.getState().openProject(id)}
    >
      <span className={styles.mark}>
        <Folder size={16} strokeWidth={1.75} aria-hidden />
      </span>
      <span className={layout.grow}>
        <span className={layout.fields}>
          <bdi className={classNames(layout.oneLine, layout.strong)}>{name}</bdi>
          {status && <Tag>{status}</Tag>}
        </span>
        <span className={layout.meta}>
          <span className={layout.oneLine}>
            {[orgNames.join(', '), t('memory.projects.meetings', { n: meetingCount })]
              .filter(Boolean)
              .join(' · ')}
          </span>
        </span>
      </span>
      <span className={classNames(layout.meta, styles.counts)}>
        {openCommitments > 0 && <span>{t('memory.projects.openCommitments', { n: openCommitments })}</span>}
        {openQuestions > 0 && <span>{t('memory.projects.openQuestions', { n: openQuestions })}</span>}
        {pendingProposals > 0 && (
          <Tag tone="accent">{t('memory.projects.pending', { n: pendingProposals })}</Tag>
        )}
        {lastActivityAt && (
          <span>{t('memory.projects.lastActivity', { date: shortDate(lastActivityAt) })}</span>
        )}
      </span>
    </button>
  )
}
