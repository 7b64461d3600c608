/*
 * Renders the side panel that steers the graph: search, node types, time range, grouping, display,
 * forces and time-lapse. It keeps no settings of its own. Values come in as props, and each change
 * goes out through onFilter, onDisplay or onForces as a whole new settings object, copied from the
 * current one with one field replaced. Choice and the inner slider function supply the repeated
 * rows, and TimeLapseControls drives the time-lapse through the functions it is given.
 */
import { Pause, Play, RotateCcw } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../kit/Button.tsx'
import { selectClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { SearchField } from '../../kit/SearchField.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { useShortDate } from '../../memory/display/Links.tsx'
import { MutedNote, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { DEFAULT_FORCES, type DisplaySettings, type FilterSettings, type ForceSettings } from './settings.ts'
import type { TimeLapse } from './time-lapse.ts'
import styles from './VaultGraph.module.css'

/**
 * Each entry holds a boolean field of FilterSettings, the key of its label and the colour of its
 * mark. Orphans are not a node type with a colour, so their row has no mark. "as const" keeps the
 * field names literal, which lets filter[field] type-check as a boolean.
 */
const switches = [
  ['people', 'graph.filterPeople', 'var(--graph-person)'],
  ['organizations', 'graph.filterOrganizations', 'var(--graph-org)'],
  ['meetings', 'graph.filterMeetings', 'var(--graph-meeting)'],
  ['showOrphans', 'graph.showOrphans', undefined],
] as const

/** Each field is also the name of its text. */
const sliderRanges = {
  nodeSize: { min: 0.6, max: 1.8, step: 0.1 },
  linkThickness: { min: 0.5, max: 2.5, step: 0.1 },
  labelFade: { min: 0, max: 1, step: 0.1 },
  centerPull: { min: 0.01, max: 0.3, step: 0.01 },
  nodeSpacing: { min: 80, max: 600, step: 20 },
  linkPull: { min: 0.05, max: 1, step: 0.05 },
}

interface GraphControlsProps {
  /**
   * Adds the choice of depth, which the panel otherwise leaves out.
   */
  isLocal: boolean
  filter: FilterSettings
  display: DisplaySettings
  forces: ForceSettings
  timeLapse: TimeLapse
  /**
   * Receives the complete settings, not just the changed field, so the owner can store the object
   * as it is. The same holds for onDisplay and onForces; the reset button passes DEFAULT_FORCES
   * whole.
   */
  onFilter: (filter: FilterSettings) => void
  onDisplay: (display: DisplaySettings) => void
  onForces: (forces: ForceSettings) => void
  /**
   * Placed between the search field and the node types.
   */
  children: ReactNode
}

export function GraphControls({
  isLocal,
  filter,
  display,
  forces,
  timeLapse,
  onFilter,
  onDisplay,
  onForces,
  children,
}: GraphControlsProps) {
  const t = useTranslate()
  // Draws one slider for a display or force setting. The field picks both the range and the label,
  // so a new slider needs an entry in sliderRanges and a text under "graph." with the same name.
  // valueAsNumber hands on a number, where the input's plain value would be a string.
  const slider = (field: keyof typeof sliderRanges, value: number, onChange: (value: number) => void) => (
    <label key={field} className={`${layout.between} ${styles.control}`}>
      {t(`graph.${field}`)}
      <input
        type="range"
        {...sliderRanges[field]}
        value={value}
        onChange={event => onChange(event.target.valueAsNumber)}
      />
    </label>
  )
  return (
    <aside aria-label={t('graph.controls')} className={styles.controls}>
      <SearchField
        label={t('graph.searchLabel')}
        placeholder={t('graph.searchPlaceholder')}
        value={filter.query}
        onChange={query => onFilter({ ...filter, query })}
      />
      {children}
      <SectionLabel>{t('graph.nodeTypes')}</SectionLabel>
      {switches.map(([field, label, color]) => (
        <div key={field} className={`${layout.between} ${styles.control}`}>
          {color && <span aria-hidden className={styles.mark} style={{ background: color }} />}
          <span className={layout.grow}>{t(label)}</span>
          <Switch
            aria-label={t(label)}
            checked={filter[field]}
            onChange={() => onFilter({ ...filter, [field]: !filter[field] })}
          />
        </div>
      ))}
      <Choice
        label={t('graph.timeRange')}
        value={filter.months}
        onChange={months => onFilter({ ...filter, months })}
        options={[
          [null, t('graph.timeAll')],
          [1, t('graph.timePastMonth')],
          [3, t('graph.timePastThreeMonths')],
          [6, t('graph.timePastSixMonths')],
          [12, t('graph.timePastYear')],
        ]}
      />
      <Choice
        label={t('graph.groupsTitle')}
        value={display.groupMode}
        onChange={groupMode => onDisplay({ ...display, groupMode })}
        options={[
          ['none', t('graph.groupNone')],
          ['organization', t('graph.groupOrganization')],
          ['recent', t('graph.groupRecentMeetings')],
        ]}
      />
      {isLocal && (
        <Choice
          label={t('graph.depth')}
          value={filter.depth}
          onChange={depth => onFilter({ ...filter, depth })}
          options={[
            [1, t('graph.depthOne')],
            [2, t('graph.depthMany', { count: 2 })],
          ]}
        />
      )}

      <SectionLabel>{t('graph.display')}</SectionLabel>
      {(['nodeSize', 'linkThickness', 'labelFade'] as const).map(field =>
        slider(field, display[field], value => onDisplay({ ...display, [field]: value })),
      )}
      <div className={`${layout.between} ${styles.control}`}>
        <SectionLabel>{t('graph.forces')}</SectionLabel>
        <Button variant="ghost" size="xs" onClick={() => onForces(DEFAULT_FORCES)}>
          {t('graph.resetForces')}
        </Button>
      </div>
      {(['centerPull', 'nodeSpacing', 'linkPull'] as const).map(field =>
        slider(field, forces[field], value => onForces({ ...forces, [field]: value })),
      )}
      <TimeLapseControls {...timeLapse} />
    </aside>
  )
}

/**
 * Play, pause and restart are disabled without frames, and a note then says that there are no
 * dated meetings. While a frame is current, its date is shown as the point the graph has reached.
 * The speed can be set in either case.
 */
function TimeLapseControls({ hasFrames, frame, playing, speed, setSpeed, toggle, restart }: TimeLapse) {
  const t = useTranslate()
  const shortDate = useShortDate()
  const Icon = playing ? Pause : Play
  return (
    <>
      <SectionLabel>{t('graph.timeLapse')}</SectionLabel>
      <div className={layout.fields}>
        <Button variant="secondary" size="sm" disabled={!hasFrames} onClick={toggle}>
          <Icon size={14} aria-hidden />
          {t(playing ? 'graph.pause' : 'graph.play')}
        </Button>
        <IconButton icon={RotateCcw} label={t('graph.restart')} disabled={!hasFrames} onClick={restart} />
      </div>
      <Choice
        label={t('graph.speed')}
        value={speed}
        onChange={setSpeed}
        options={[
          [0.5, '0.5×'],
          [1, '1×'],
          [2, '2×'],
        ]}
      />
      {frame && <MutedNote>{t('graph.showingThrough', { date: shortDate(frame.date) })}</MutedNote>}
      {!hasFrames && <MutedNote>{t('graph.noDatedMeetings')}</MutedNote>}
    </>
  )
}

interface ChoiceProps<Value> {
  label: string
  value: Value
  /**
   * NoInfer makes TypeScript take Value from the other properties and check the options against
   * it. Otherwise a mistyped option could widen Value instead of being reported. The texts also
   * serve as React keys, so they must differ within one list.
   */
  options: Array<[value: NoInfer<Value>, text: string]>
  onChange: (value: Value) => void
}

/**
 * A select for values of any type. DOM option values are strings, which would lose null and
 * numbers, so the options carry their index and the change handler looks the value up again. With
 * months at 3 the select stands at index 2; picking index 0 calls onChange with null, for all
 * time. The current value must be one of the options and is compared with ===, so objects would
 * have to be the same instance.
 */
function Choice<Value>({ label, value, options, onChange }: ChoiceProps<Value>) {
  return (
    <label className={`${layout.between} ${styles.control}`}>
      {label}
      <select
        className={selectClass}
        value={options.findIndex(([each]) => each === value)}
        onChange={event => onChange(options[event.target.selectedIndex]?.[0] as Value)}
      >
        {options.map(([, text], i) => (
          <option key={text} value={i}>
            {text}
          </option>
        ))}
      </select>
    </label>
  )
}
