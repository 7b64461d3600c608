/*
 * Gives Japanese notices for importing a shared meeting, with the three people counts kept as
 * separate tokens.
 */
import type { sharedImport as English } from '../en/shared-import.ts'

export const sharedImport: typeof English = {
  already: 'この会議はすでに追加されています。会議を開きました。',
  imported: 'インポートしました（あなた {self}人・既存の連絡先と一致 {linked}人・新規 {created}人）',
}
