/*
 * Shows the project selected in the meeting store, or the list of projects when none is selected.
 * SelectedProject makes that choice, ProjectPage fetches the detail and handles a project that
 * isn't there, and Project lays out what was found. The detail arrives as one object and is handed
 * down, so the parts below need no loading state for it.
 */
import { Folder, FolderX } from 'lucide-react'
import { wordIn } from '../../../common/memory/predicates.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { ProjectDetail } from '../../../common/memory/views.ts'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { EmptyState } from '../../kit/QueryState.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { useMemoryQuery } from '../client/query.ts'
import { BackButton } from '../display/Links.tsx'
import { MemoryQueryState } from '../display/MemoryQueryState.tsx'
import { Page } from '../display/Page.tsx'
import { MemorySection, MutedNote } from '../display/Sections.tsx'
import { CommitmentList } from '../lists/CommitmentList.tsx'
import { MemoryItemRow } from '../lists/MemoryItemRow.tsx'
import { PendingProposals } from '../proposals/PendingProposals.tsx'
import { ProjectSideColumn } from './ProjectSideColumn.tsx'
import { ProjectsView } from './ProjectsView.tsx'
import styles from './projects.module.css'

export function SelectedProject() {
  const projectId = useMeetingStore(store => store.selectedProjectId)
  // The store is read at the moment of the click, so the way back leads to the return view that is
  // set then, and this component need not follow its changes.
  const goBack = () => {
    const { projectReturnView, setCurrentView } = useMeetingStore.getState()
    setCurrentView(projectReturnView)
  }
  // The key makes React mount a new page for each project, so no local state is carried from one
  // to the next.
  return projectId ? <ProjectPage key={projectId} projectId={projectId} onBack={goBack} /> : <ProjectsView />
}

function ProjectPage({ projectId, onBack }: { projectId: string; onBack: () => void }) {
  const t = useTranslate()
  // The id is part of the query key, so each project has its own cached entry. A reply without a
  // project is not an error: it leads to the text for a missing project, with the back button
  // still above it.
  const query = useMemoryQuery(['project', projectId], memory => memory.project(projectId))
  return (
    <Page>
      <BackButton onClick={onBack} />
      <MemoryQueryState query={query}>
        {project =>
          project ? (
            <Project project={project} />
          ) : (
            <EmptyState icon={FolderX} text={t('memory.projects.missing')} />
          )
        }
      </MemoryQueryState>
    </Page>
  )
}

function Project({ project }: { project: ProjectDetail }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // `status` is an item of memory, not a plain word. Its tag shows `objectText`, or the whole
  // statement when that is missing or empty, and carries the statement as its tooltip.
  const { name, status, aliases, summary, pendingProposals } = project
  // An item may be both a deadline and a commitment, and the map by id shows it once. Deadlines
  // [a, b] and commitments [b, c] give a, b, c: b keeps its first place but takes the value from
  // the commitments. Without this the list would hold two entries with the same id.
  const due = new Map([...project.deadlines, ...project.commitments].map(item => [item.id, item]))
  return (
    <>
      <header className={layout.pageHeader}>
        <span className={styles.mark}>
          <Folder size={16} strokeWidth={1.75} aria-hidden />
        </span>
        <div className={layout.grow}>
          <div className={layout.wrap}>
            <h1 dir="auto">{name}</h1>
            {status && (
              <Tag tone="accent" title={status.statement}>
                {wordIn(lang, status.objectText || status.statement)}
              </Tag>
            )}
          </div>
          {aliases.length > 0 && <MutedNote>{aliases.join(', ')}</MutedNote>}
        </div>
      </header>
      <div className={styles.columns}>
        <div className={layout.stack}>
          {summary && (
            <MemorySection title={t('memory.person.summary')}>
              <p className={layout.prose}>{summary}</p>
            </MemorySection>
          )}
          <PendingProposals title={t('memory.projects.pendingUpdates')} proposals={pendingProposals} />
          <div className={layout.sheet}>
            <ProjectItemRows title={t('memory.projects.objectives')} items={project.objectives} />
            <ProjectItemRows title={t('memory.projects.decisions')} items={project.decisions} />
            <ProjectItemRows title={t('memory.projects.openQuestionsTitle')} items={project.openQuestions} />
            <MemorySection
              title={t('memory.projects.deadlines')}
              empty={due.size === 0 && t('memory.person.commitmentsEmpty')}
            >
              <CommitmentList items={[...due.values()]} />
            </MemorySection>
            <ProjectItemRows title={t('memory.projects.prices')} items={project.prices} />
          </div>
        </div>
        <ProjectSideColumn project={project} />
      </div>
    </>
  )
}

/**
 * An empty list still gets its heading, with a note in place of rows. `empty` is false as soon as
 * there is one item.
 */
function ProjectItemRows({ title, items }: { title: string; items: MemoryItem[] }) {
  const t = useTranslate()
  return (
    <MemorySection title={title} empty={items.length === 0 && t('memory.projects.nothing')}>
      {items.map(item => (
        <MemoryItemRow key={item.id} item={item} />
      ))}
    </MemorySection>
  )
}
