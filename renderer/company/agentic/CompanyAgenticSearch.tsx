/*
 * Renders the agentic search page: a header with its buttons and, below it, the conversation held
 * in the shared agentic store. Questions typed into the field or picked from the welcome screen
 * reach the store's `ask`, and its `turns` flow back through `Conversation`, which calls the child
 * function for each one. There an answer is stacked in a fixed order: steps, text, error, sources
 * and the count of meetings.
 */
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { useMemoryStore } from '../../memory/memory-store.ts'
import { CitationSources, CitedAnswer, SearchedCount } from '../chat/CitedAnswer.tsx'
import { Conversation, TypingIndicator, Welcome } from '../chat/Conversation.tsx'
import { useAgenticSearch } from '../chat-store.ts'
import { ErrorLine, PageHeader } from '../controls/Blocks.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyTexts } from '../controls/texts.ts'
import { AgenticSteps } from './AgenticSteps.tsx'

const agenticStarters = ['starter1', 'starter2', 'starter3'] as const

export function CompanyAgenticSearch() {
  const { t, org } = useCompanyTexts()
  // The store lives at module level, so the turns and a running search outlast this component:
  // leaving the page stops nothing.
  const { turns, ask, stop, clear } = useAgenticSearch()
  const welcome = (
    <Welcome
      title={t('company.agentic.title')}
      lines={[t('company.agentic.intro'), t('company.agentic.reach')]}
      starters={agenticStarters.map(starter => t(`company.agentic.${starter}`))}
      onAsk={ask}
    />
  )
  // The planning indicator needs a pending turn with neither text nor steps, so the first step or
  // the first text removes it; a missing and an empty `steps` count alike.
  return (
    <div className={frame.fullPage}>
      <PageHeader title={t('company.agentic.title')} subtitle={t('company.agentic.scope', { org })}>
        <Button variant="ghost" size="sm" onClick={() => useMemoryStore.getState().openDrawer()}>
          {t('company.agentic.personal')}
        </Button>
        {turns.length > 0 && (
          <Button variant="secondary" size="sm" onClick={clear}>
            {t('company.agentic.newSearch')}
          </Button>
        )}
      </PageHeader>
      <Conversation
        turns={turns}
        empty={welcome}
        placeholder={t('company.agentic.placeholder', { org })}
        sendLabel={t('company.agentic.run')}
        onAsk={ask}
        onStop={stop}
      >
        {turn => (
          <>
            <AgenticSteps turn={turn} />
            {turn.content && <p className={layout.small}>{t('company.agentic.answer')}</p>}
            <CitedAnswer turn={turn} />
            {turn.pending && !turn.content && !turn.steps?.length && (
              <TypingIndicator label={t('company.agentic.planning')} />
            )}
            <ErrorLine code={turn.error} />
            <CitationSources turn={turn} />
            <SearchedCount turn={turn} />
          </>
        )}
      </Conversation>
    </div>
  )
}
