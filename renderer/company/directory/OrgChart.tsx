import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { OrgChartEntry } from '../../../common/company/directory.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { useCompanyStore } from '../company-store.ts'
import { Facts, ListRow } from '../controls/Blocks.tsx'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import styles from './directory.module.css'
import { InitialsAvatar } from './Marks.tsx'

const LEVELS_OPEN_AT_FIRST = 2

export function OrgChartBranch({ nodes, depth }: { nodes: OrgChartEntry[]; depth: number }) {
  return (
    <ul className={styles.branch}>
      {nodes.map(node => (
        <OrgChartNode key={node.id} node={node} depth={depth} />
      ))}
    </ul>
  )
}

function OrgChartNode({ node, depth }: { node: OrgChartEntry; depth: number }) {
  const { t, pick } = useCompanyTexts()
  const [open, setOpen] = useState(depth < LEVELS_OPEN_AT_FIRST)
  const name = pick(node.name_ja, node.name_en)
  const reports = node.children.length
  return (
    <li>
      <div className={styles.node}>
        {reports > 0 ? (
          <IconButton
            icon={open ? ChevronDown : ChevronRight}
            label={t(open ? 'company.dir.collapse' : 'company.dir.expand')}
            onClick={() => setOpen(!open)}
          />
        ) : (
          <span className={styles.noToggle} />
        )}
        <ListRow
          lead={<InitialsAvatar name={name} size={28} accent={node.on_tavrine} />}
          title={
            <>
              {name}
              <Facts>{reports}</Facts>
            </>
          }
          onOpen={() => useCompanyStore.getState().openSubject('person', node.id)}
        >
          <Facts>{dotted(pick(node.title_ja, node.title_en), node.team_name)}</Facts>
        </ListRow>
      </div>
      {open && reports > 0 && <OrgChartBranch nodes={node.children} depth={depth + 1} />}
    </li>
  )
}
