/*
 * Holds the state of merge mode on the home screen: which meetings are selected, whether a merge
 * runs, and how it ended. A window event switches the mode on, selections are toggled, and
 * runMerge hands them to the merging code. While a merge runs, neither a new request nor leaving
 * the screen resets the state, so its progress isn't lost.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { resetOnAccountChange } from '../bridge/account.ts'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { MergedMeeting, MergeProgress } from './merge-meetings.ts'
import { MERGE_MODE_EVENT } from './merge-request.ts'

interface MergeMode {
  isOn: boolean
  /** In the order in which they were selected. */
  selection: string[]
  isConfirming: boolean
  isMerging: boolean
  progress: MergeProgress | null
  hasFailed: boolean
  /** Waits until the user has read that sound is missing. */
  merged: MergedMeeting | null
}

/**
 * Names each field, since setState merges: a field left out here would keep its old value after a
 * reset.
 */
const OFF: MergeMode = {
  isOn: false,
  selection: [],
  isConfirming: false,
  isMerging: false,
  progress: null,
  hasFailed: false,
  merged: null,
}

export const useMergeMode = create<MergeMode>(() => OFF)
resetOnAccountChange(useMergeMode)
const { getState, setState } = useMergeMode

/** For the home screen: the mode begins when it is asked for, and ends when the screen is left. */
export function useMergeRequests(): boolean {
  // A request during a merge is ignored, as it would clear the selection and the progress.
  useWindowEvent(MERGE_MODE_EVENT, () => getState().isMerging || setState({ ...OFF, isOn: true }))
  // The effect does nothing but return leaveMergeMode, which React then runs as the cleanup on
  // unmount.
  useEffect(() => leaveMergeMode, [])
  return useMergeMode(mode => mode.isOn)
}

export function leaveMergeMode(): void {
  if (!getState().isMerging) setState(OFF)
}

export function toggleForMerge(meetingId: string): void {
  const { selection } = getState()
  // Builds a new array instead of changing the old one, so a merge that has already started keeps
  // the selection it was given.
  setState({
    selection: selection.includes(meetingId)
      ? selection.filter(id => id !== meetingId)
      : [...selection, meetingId],
  })
}

export async function runMerge(): Promise<void> {
  const { isMerging, selection } = getState()
  if (isMerging || selection.length < 2) return
  // Set before the first await, so that a second call finds it and returns.
  setState({ isMerging: true, hasFailed: false, progress: null })
  try {
    // Loaded on demand, so the decoding and encoding code isn't needed until a merge starts.
    const { mergeMeetings } = await import('./merge-meetings.ts')
    const merged = await mergeMeetings(selection, progress => setState({ progress }))
    await reloadMeetings()
    // With sound missing, the result waits in the state; otherwise the new meeting opens at once.
    if (merged.silent.length) setState({ isMerging: false, merged })
    else openMerged(merged)
  } catch (error) {
    console.error('[Merge] failed:', error)
    // The selection stays as it is, so the user can try again.
    setState({ isMerging: false, hasFailed: true, progress: null })
  }
}

export function openMerged({ id }: MergedMeeting): void {
  // Not leaveMergeMode, which does nothing while isMerging is still set, as it is when runMerge
  // comes here.
  setState(OFF)
  useMeetingStore.getState().openMeetingReview(id, 'home')
}
