/*
 * Lays out the dictation page as tabs, with a home tab for the hero, the figures and the history,
 * and one tab for each settings section. The selected tab lives in the shared store, while the
 * dictation status comes from its own hook and is passed down to the parts that need it.
 * Onboarding opens over the page on request of the hero and is local to this component.
 */
import { Compass } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../kit/Button.tsx'
import { classNames } from '../../kit/class-names.ts'
import { pageClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Tabs } from '../../kit/Tabs.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { dictationTourEvent, replayTour } from '../../tours/replay.ts'
import { DictationOnboarding } from '../DictationOnboarding.tsx'
import { useDictationState } from '../dictation-state.ts'
import { DictationHistory } from '../history/DictationHistory.tsx'
import { DictationDictionarySection } from '../sections/DictionarySection.tsx'
import { DictationKeysSection } from '../sections/KeysSection.tsx'
import { DictationSnippetsSection } from '../sections/SnippetsSection.tsx'
import { DictationStyleSection } from '../sections/StyleSection.tsx'
import { DictationHero } from './DictationHero.tsx'
import styles from './DictationPage.module.css'
import { DictationStats } from './DictationStats.tsx'

/**
 * Each name is at once the tab's value and part of its text key, and the panels below compare
 * against the same strings, so a new section needs an entry here and a panel there.
 */
const SECTIONS = ['dictionary', 'snippets', 'style', 'keys'] as const

export function DictationPage() {
  const t = useTranslate()
  const { state } = useDictationState()
  const tab = useMeetingStore(store => store.dictationTab)
  const [settingUp, setSettingUp] = useState(false)
  const page = useRef<HTMLDivElement>(null)
  // It is the surrounding main element that scrolls, so a new tab would otherwise open at the old
  // tab's position. The void keeps the effect from returning a value, which React would take for a
  // cleanup.
  useEffect(() => void page.current?.closest('main')?.scrollTo(0, 0), [tab])
  // This return has to stay below the hooks, which must run in the same order on every render;
  // after it, state is known to be there.
  if (!state) return <p className={layout.soft}>{t('common.loading')}</p>

  const tabs = [
    { value: 'home', label: t('dictation.page.tabHome') },
    ...SECTIONS.map(value => ({ value, label: t(`dictation.${value}.title`) })),
  ]
  // The onboarding is rendered outside the tabs, so switching tabs doesn't close it.
  return (
    <div ref={page} className={classNames(pageClass, styles.page)}>
      <h1>{t('dictation.title')}</h1>
      <Tabs
        label={t('dictation.title')}
        tabs={tabs}
        value={tab}
        onChange={useMeetingStore.getState().openDictation}
        panelClassName={styles.panel}
      >
        {tab === 'home' && (
          <>
            <div className={styles.top}>
              <DictationHero state={state} onSetup={() => setSettingUp(true)} />
              <DictationStats />
            </div>
            <DictationHistory state={state} />
          </>
        )}
        {tab === 'dictionary' && <DictationDictionarySection state={state} />}
        {tab === 'snippets' && <DictationSnippetsSection />}
        {tab === 'style' && <DictationStyleSection state={state} />}
        {tab === 'keys' && <DictationKeysSection state={state} />}
      </Tabs>
      <Button
        variant="ghost"
        size="sm"
        className={styles.replay}
        onClick={() => replayTour(dictationTourEvent)}
      >
        <Compass size={15} strokeWidth={1.75} aria-hidden />
        {t('dictation.tour.replay')}
      </Button>
      {settingUp && <DictationOnboarding state={state} onClose={() => setSettingUp(false)} />}
    </div>
  )
}
