/*
 * Draws one subject and its direct relations as an ego graph, or a short note when the graph has
 * no node for that subject. The node list supplies the centre, while neighboursOf turns the edges
 * into weighted neighbours. Opening a neighbour goes back through the company store, so the
 * drawing keeps no state of its own.
 */
import type { SubjectGraph } from '../../../common/company/directory.ts'
import type { SubjectKind } from '../../../common/company/ids.ts'
import { EgoGraph } from '../../kit/ego-graph/EgoGraph.tsx'
import { useCompanyStore } from '../company-store.ts'
import { Note, Section } from '../controls/Blocks.tsx'
import { useCompanyTexts } from '../controls/texts.ts'
import { neighboursOf } from './neighbours.ts'

/**
 * Pairs a subject kind with the last part of its label key: 'account' takes its colour from
 * --directory-account but its label from company.dir.ego.companies.
 */
const legend = [
  ['person', 'people'],
  ['contact', 'contacts'],
  ['account', 'companies'],
] as const

export function SubjectRelationGraph({ graph, subjectId }: { graph: SubjectGraph; subjectId: string }) {
  const { t, lang, pick } = useCompanyTexts()
  const center = graph.nodes.find(({ id }) => id === subjectId)
  return (
    <Section title={t('company.dir.relationships')}>
      {center ? (
        <EgoGraph
          center={{ label: pick(center.name_ja, center.name_en), kind: center.type }}
          neighbors={neighboursOf(graph, subjectId, t, lang)}
          kinds={legend.map(([id, name]) => ({
            id,
            color: `var(--directory-${id})`,
            label: t(`company.dir.ego.${name}`),
          }))}
          onOpen={(id, kind) => useCompanyStore.getState().openSubject(kind as SubjectKind, id)}
          moreLabel={n => t('company.dir.ego.more', { n })}
          emptyLabel={t('company.dir.graphEmpty')}
          ariaLabel={t('company.dir.relationships')}
        />
      ) : (
        <Note>{t('company.dir.graphEmpty')}</Note>
      )}
    </Section>
  )
}
