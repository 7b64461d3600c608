/*
 * Draws a contact in the middle of a small graph with its neighbours around it, and opens the
 * entity or meeting behind a neighbour. The graph is built from the deferred store and the
 * meetings, then reduced to what surrounds the root. The first render shows nothing, as the
 * deferred value starts as null.
 */
import { useDeferredValue, useMemo } from 'react'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { EgoGraph } from '../../kit/ego-graph/EgoGraph.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { openEntity, openMeeting } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import { buildVaultGraph } from '../model/build-graph.ts'
import { findGraphNode } from '../model/graph.ts'
import { egoNeighbors } from './ego-neighbors.ts'

export function PersonEgoGraph({ store, rootId }: { store: VaultStore; rootId: string }) {
  const t = useTranslate()
  const meetings = useMeetingStore(state => state.meetings)
  // it stands at the end of the page, which needn't wait for it
  const source = useDeferredValue<VaultStore | null>(store, null)
  // A root that isn't found in the graph gives an empty list of neighbours instead of an error.
  const { name, neighbors } = useMemo(() => {
    const graph = source && buildVaultGraph(source, meetings)
    const root = graph && findGraphNode(graph, rootId)
    return {
      name: source?.entities[rootId]?.name ?? '',
      neighbors: graph && root ? egoNeighbors(graph, root, t) : [],
    }
  }, [source, meetings, rootId, t])
  const kinds = useMemo(
    () => [
      { id: 'person', color: 'var(--graph-person)', label: t('graph.filterPeople') },
      { id: 'org', color: 'var(--graph-org)', label: t('graph.filterOrganizations') },
      { id: 'meeting', color: 'var(--graph-meeting)', label: t('graph.filterMeetings') },
      { id: 'center', color: 'var(--graph-self)', label: '' },
    ],
    [t],
  )
  // Stands after the hooks, which have to run on every render.
  if (!source) return null

  const open = (id: string, kind: string) => {
    // The node's own id isn't what the pages are opened with, so its sourceId is looked up.
    // Opening a node without one does nothing.
    const sourceId = neighbors.find(neighbor => neighbor.id === id)?.sourceId
    if (sourceId) (kind === 'meeting' ? openMeeting : openEntity)(sourceId)
  }
  return (
    <EgoGraph
      center={{ label: name, kind: 'center' }}
      neighbors={neighbors}
      kinds={kinds}
      onOpen={open}
      moreLabel={n => t('graph.egoMore', { n })}
      emptyLabel={t('graph.egoEmpty')}
      ariaLabel={t('graph.localTitle', { name })}
    />
  )
}
