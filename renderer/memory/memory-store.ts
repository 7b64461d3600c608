import { create } from 'zustand'
import { resetOnAccountChange } from '../store/account.ts'

interface MemoryStore {
  /** The drawer of background searches, whichever view shows. */
  drawerOpen: boolean
  openDrawer: () => void
  closeDrawer: () => void
}

export const useMemoryStore = create<MemoryStore>()(set => ({
  drawerOpen: false,
  openDrawer: () => set({ drawerOpen: true }),
  closeDrawer: () => set({ drawerOpen: false }),
}))

resetOnAccountChange(useMemoryStore)
