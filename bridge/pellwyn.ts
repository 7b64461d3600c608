import type { PageSide } from './contract.ts'
import type { PageEnvironment } from './environment.ts'
import type { namespaces } from './namespaces.ts'

/** The page's one way to the main process, published as the global `pellwyn` before any page script runs. */
export type Pellwyn = PageEnvironment & PageSide<typeof namespaces>
