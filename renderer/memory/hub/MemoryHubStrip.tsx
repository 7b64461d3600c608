/*
 * Draws the memory strip: a question box, and below it cards and chips from one hub query that the
 * user can fold away. The strip derives from the hub whether there is anything to fold, and the
 * toggle appears only then, while the question box is there even before the query has answered. A
 * question leaves through shared stores: it is put down as pending and the current view is
 * switched, so nothing is answered here.
 */
import { ChevronDown, ChevronUp, Folder, Sparkles, Telescope } from 'lucide-react'
import { useState } from 'react'
import type { MemoryHub } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { keepFocus } from '../../kit/behaviour/keep-focus.ts'
import { Chip } from '../../kit/Chip.tsx'
import { Form } from '../../kit/Form.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { useStoredChoice } from '../../kit/page-storage.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { requestNewHomeChat } from '../client/home-chat-intent.ts'
import { useMemoryQuery } from '../client/query.ts'
import { useMemoryStore } from '../memory-store.ts'
import { HubCards } from './HubCards.tsx'
import styles from './MemoryHubStrip.module.css'

/** The memory on the home screen: a box to ask it, what is due, and what waits for review. */
export function MemoryHubStrip() {
  const t = useTranslate()
  const { data: hub } = useMemoryQuery(['hub'], memory => memory.hub())
  // The choice is kept as a string, '1' for folded and '0' for open, with '0' as the default.
  // Folding hides cards and chips but not the question box.
  const [choice, choose] = useStoredChoice('tavrine.hubCollapsed', ['0', '1'], '0')
  const collapsed = choice === '1'

  // The sum is compared with 0 before && applies, so this is falsy without a hub and otherwise a
  // real boolean. A bare number would not do, because React prints a 0 that is left of &&.
  const hasCards =
    hub && hub.awaitingConfirmation.total + hub.commitments.total + hub.recentProjectChanges.length > 0
  // Research is not counted here, so the research chip shows only beside at least one person or
  // project.
  const hasChips = hub && hub.recentPeople.length + hub.activeProjects.length > 0
  return (
    <section ref={keepFocus} aria-label={t('memory.hub.title')} className={`${layout.list} ${styles.strip}`}>
      <div className={layout.fields}>
        <AskBox />
        {(hasCards || hasChips) && (
          <IconButton
            size="icon"
            icon={collapsed ? ChevronDown : ChevronUp}
            label={t(collapsed ? 'memory.hub.show' : 'memory.hub.hide')}
            aria-expanded={!collapsed}
            onClick={() => choose(collapsed ? '0' : '1')}
          />
        )}
      </div>
      {!collapsed && hasCards && <HubCards hub={hub} />}
      {!collapsed && hasChips && <HubChips hub={hub} />}
    </section>
  )
}

function AskBox() {
  const t = useTranslate()
  const [text, setText] = useState('')
  // Trimmed once for both uses: a text of spaces becomes empty and disables the button, and the
  // pending question carries no outer spaces.
  const question = text.trim()
  const ask = () => {
    requestNewHomeChat()
    // The question was fixed when this render ran, so clearing the input on the next line cannot
    // empty what is stored. It is put in place before the view changes, so that it is already
    // there when the new view renders.
    useMemoryStore.getState().setPendingAsk({ question, forceResearch: false })
    setText('')
    useMeetingStore.getState().setCurrentView('vault')
  }
  return (
    <Form className={styles.ask} onSubmit={ask}>
      <Sparkles size={16} strokeWidth={1.75} aria-hidden />
      <input
        aria-label={t('memory.hub.askPlaceholder')}
        placeholder={t('memory.hub.askPlaceholder')}
        value={text}
        onChange={event => setText(event.target.value)}
      />
      <Button variant="accentSoft" size="sm" disabled={!question}>
        {t('memory.hub.ask')}
      </Button>
    </Form>
  )
}

function HubChips({ hub: { recentPeople, activeProjects, recentResearch } }: { hub: MemoryHub }) {
  const t = useTranslate()
  const { openPerson, openProject } = useMeetingStore.getState()
  // Only the first research task gets a chip; with an empty list this is undefined and the chip is
  // left out.
  const [task] = recentResearch
  return (
    <div className={layout.wrap}>
      {recentPeople.map(({ id, name, relationSummary, subtitle }) => (
        <Chip key={id} title={relationSummary || subtitle || name} onClick={() => openPerson(id)}>
          {name}
        </Chip>
      ))}
      {activeProjects.map(({ id, name }) => (
        <Chip key={id} tone="accent" icon={Folder} onClick={() => openProject(id)}>
          {name}
        </Chip>
      ))}
      {task && (
        <Chip icon={Telescope} onClick={() => useMemoryStore.getState().openDrawer(task.id)}>
          {t('memory.nav.research')}
        </Chip>
      )}
    </div>
  )
}
