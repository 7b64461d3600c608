/*
 * Keeps the state that the memory and research screens share in one zustand store, together with
 * the actions that change it. Research tasks come in through loading, starting, dispatching or
 * `upsertTask` and are held by id in `tasks`; the drawer, the toast and the dispatches refer to
 * them by that id. Actions that call the backend go through `dataForAccount` and leave the state
 * alone when it yields nothing. Maps are replaced and not mutated, so that subscribers see a new
 * reference.
 */
import { create } from 'zustand'
import { combine } from 'zustand/middleware'
import type { MeetingBriefing } from '../../common/memory/live.ts'
import type { ResearchStartRequest, ResearchTask } from '../../common/memory/research.ts'
import type { MemoryStatus } from '../../common/memory/status.ts'
import { sayAnswer } from '../answers/say-answer.ts'
import { dataForAccount, resetOnAccountChange } from '../bridge/account.ts'
import { showToast } from '../kit/toast.ts'
import { translateNow } from '../texts/translate.ts'
import { MemoryApi, ResearchApi } from './client/api.ts'
import { isChatOpen, researchOriginOf } from './client/research-origins.ts'
import { isTaskActive } from './client/research-status.ts'
import { researchFailureText } from './display/texts.ts'

/** A question that waits for the home chat. */
interface PendingAsk {
  question: string
  forceResearch: boolean
}

/**
 * `combine` infers the state's type from this object, so the casts are needed: a bare `null` or
 * `{}` would not admit the later values.
 */
const initial = {
  status: null as MemoryStatus | null,
  /** Counts the changes of the memory. `useMemoryQuery` reloads without it. */
  changeTick: 0,
  tasks: {} as Record<string, ResearchTask>,
  drawerOpen: false,
  focusedTaskId: null as string | null,
  finishedToastId: null as string | null,
  /** By chat request: the research task that it became. */
  dispatches: {} as Record<string, string>,
  /** By chat request: the question for which research is offered. */
  suggestions: {} as Record<string, string>,
  liveBundles: {} as Record<string, MeetingBriefing>,
  pinnedProjects: {} as Record<string, string | null>,
  pendingAsk: null as PendingAsk | null,
  /** The meeting whose chat opens when it is next shown. */
  chatOpenRequest: null as string | null,
}

/**
 * Bounds `liveBundles` only. It has to be at least 2, because `withNewest` slices from `1 -
 * MAX_MEETINGS`, and a slice from 0 would keep every entry.
 */
const MAX_MEETINGS = 3

/** What the memory and research screens share. `wireMemoryEvents` keeps it current. */
export const useMemoryStore = create(
  combine(initial, (set, get) => {
    // Compares the stored version with the new one before replacing it, since the step from active
    // to ended is visible only then. A finished task the user isn't looking at gets the toast; one
    // in sight has its answer passed to `sayAnswer`. Cancelled tasks get neither.
    const upsertTask = (task: ResearchTask) => {
      const { tasks, drawerOpen, focusedTaskId } = get()
      const justFinished = isTaskActive(tasks[task.id]) && !isTaskActive(task) && task.status !== 'cancelled'
      // `closeDrawer` leaves `focusedTaskId` set, so the focused task counts as seen only while
      // the drawer is open.
      const isInSight = (drawerOpen && focusedTaskId === task.id) || isChatOpen(researchOriginOf(task))
      set({
        tasks: { ...tasks, [task.id]: task },
        ...(justFinished && !isInSight && { finishedToastId: task.id }),
      })
      if (justFinished && isInSight && task.answer) sayAnswer(task.answer)
    }
    return {
      upsertTask,
      refreshStatus: async () => {
        const status = await dataForAccount(MemoryApi.status())
        if (status) set({ status })
      },
      // Listed tasks overwrite stored ones with the same id, and tasks beyond the 50 stay. This
      // bypasses `upsertTask`, so loading never raises a toast or speaks an answer.
      loadResearch: async () => {
        const list = await dataForAccount(ResearchApi.list({ limit: 50 }))
        if (list) set({ tasks: { ...get().tasks, ...Object.fromEntries(list.map(task => [task.id, task])) } })
      },

      startResearch: async (request: ResearchStartRequest): Promise<ResearchTask | null> => {
        const response = ResearchApi.start(request)
        const task = await dataForAccount(response)
        // The same promise is awaited again for the raw result, whose code or error explains a
        // failure.
        const result = await response
        if (!result.success) {
          const reason = researchFailureText(result.code ?? result.error, translateNow)
          showToast(reason ?? translateNow('chat.somethingWrong'), 'error')
        }
        // an update that overtook the response is newer
        if (task && !get().tasks[task.id]) upsertTask(task)
        return task
      },
      // Only reports whether the cancel was accepted; the stored task keeps its status until an
      // update arrives.
      cancelResearch: async (taskId: string) => (await dataForAccount(ResearchApi.cancel(taskId))) === true,
      removeResearch: async (taskId: string) => {
        if (!(await dataForAccount(ResearchApi.remove(taskId)))) return false
        // The focus and the toast are cleared in the same update, so neither points at a removed
        // task.
        set(({ tasks: { [taskId]: _removed, ...tasks }, focusedTaskId, finishedToastId }) => ({
          tasks,
          focusedTaskId: unless(focusedTaskId, taskId),
          finishedToastId: unless(finishedToastId, taskId),
        }))
        return true
      },
      pinResearch: async (taskId: string, pinned: boolean) => {
        if (!(await dataForAccount(ResearchApi.pin(taskId, pinned)))) return false
        // Read after the wait, so that an update which came in meanwhile isn't overwritten by an
        // older copy.
        const task = get().tasks[taskId]
        if (task) set({ tasks: { ...get().tasks, [taskId]: { ...task, pinned } } })
        return true
      },
      // Without an id the drawer opens on the task that was focused last, and the toast stays.
      openDrawer: (taskId?: string | null) =>
        set(({ finishedToastId }) =>
          taskId
            ? { drawerOpen: true, focusedTaskId: taskId, finishedToastId: unless(finishedToastId, taskId) }
            : { drawerOpen: true },
        ),
      closeDrawer: () => set({ drawerOpen: false }),
      dismissToast: () => set({ finishedToastId: null }),

      recordDispatch: ({ requestId, task }: { requestId: string; task: ResearchTask }) => {
        // The task goes in first, so that a dispatch never names a task the store lacks.
        upsertTask(task)
        set({ dispatches: { ...get().dispatches, [requestId]: task.id } })
      },
      recordSuggestion: ({ requestId, question }: { requestId?: string; question?: string }) => {
        if (requestId && question) set({ suggestions: { ...get().suggestions, [requestId]: question } })
      },
      setLiveBundle: (briefing: MeetingBriefing) =>
        set({ liveBundles: withNewest(get().liveBundles, briefing.meetingId, briefing) }),
      setPinnedProject: (meetingId: string, projectId: string | null) =>
        set({ pinnedProjects: { ...get().pinnedProjects, [meetingId]: projectId } }),
      setPendingAsk: (pendingAsk: PendingAsk | null) => set({ pendingAsk }),
      // Reads and clears in one synchronous step, so a question is handed out once and a second
      // caller gets null.
      consumePendingAsk: () => {
        const { pendingAsk } = get()
        if (pendingAsk) set({ pendingAsk: null })
        return pendingAsk
      },
      noteChanged: () => set({ changeTick: get().changeTick + 1 }),
      requestChatOpen: (chatOpenRequest: string | null) => set({ chatOpenRequest }),
    }
  }),
)

resetOnAccountChange(useMemoryStore)

/** Stores an entry last, and drops the oldest. */
function withNewest<Value>(map: Record<string, Value>, key: string, value: Value): Record<string, Value> {
  // Taking the key out first moves a stored meeting to the end: A, B, C with A stored again
  // becomes B, C, A, while a new D gives B, C, D. Age is read from the insertion order of the
  // keys.
  const others = Object.entries(map).filter(([each]) => each !== key)
  return Object.fromEntries([...others.slice(1 - MAX_MEETINGS), [key, value]])
}

function unless(id: string | null, cleared: string): string | null {
  return id === cleared ? null : id
}
