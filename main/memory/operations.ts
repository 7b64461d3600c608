/** Everything that pages can ask of the memory: one function for each request of `bridge/memory.ts`. */

import type { memory } from '../../bridge/memory.ts'
import { noteListUpdate } from '../../common/notes/note-list-update.ts'
import type { Dialogs } from '../../platform/dialogs.ts'
import type { Handlers } from '../basics/requests.ts'
import type { RecordingService } from '../library/recording-service.ts'
import { mainText } from '../texts/main-text.ts'
import { type AddUsageEvent, noteCreatedEvent, suggestionEvent } from '../usage/usage-events.ts'
import { duplicates } from './contacts/duplicates.ts'
import { merge, unmerge } from './contacts/merge.ts'
import { today } from './db/times.ts'
import { createItem, deleteItem, retractItem, updateItem } from './edits/items.ts'
import { listLabels, saveLabel } from './edits/labels.ts'
import { createProject, setMeetingProject } from './edits/projects.ts'
import { deleteRelation, endRelation, setRelation } from './edits/relations.ts'
import { undo } from './edits/undo.ts'
import { rebuild } from './jobs/rebuild.ts'
import { linkSpeaker } from './live/link-speaker.ts'
import { liveContext } from './live/live-context.ts'
import { resolveSpeaker } from './live/resolve-speaker.ts'
import { collectMeetingActions } from './notes/meeting-actions.ts'
import { notesSearch } from './notes/note-search.ts'
import { noteGet, notesBacklinks, notesList, notesMigration, notesTasks } from './notes/note-views.ts'
import { deleteNote, submitNote } from './notes/notes.ts'
import { noteSave, noteSetTask, noteSuggestionDecide } from './notes/save-note.ts'
import { pendingChip } from './notes/suggestions/stored-chips.ts'
import { deleteEntity, deletionPreview, restoreEntity } from './removal/contact-deletion.ts'
import { listResearch } from './research/tasks/task-rows.ts'
import { decideProposal, listProposals } from './review/proposals.ts'
import { search } from './search/search.ts'
import { usageReport } from './service/ai-usage.ts'
import { exportTo } from './service/export.ts'
import type { MemoryService } from './service/memory-service.ts'
import { setSettings } from './service/settings.ts'
import { memoryStatus } from './service/status.ts'
import { entityList } from './views/contact-list.ts'
import { entityPage } from './views/entity-page.ts'
import { hubBlocks } from './views/hub.ts'
import { buildProjectDetail } from './views/project-page.ts'
import { meetingProjects, projectList } from './views/projects.ts'
import { buildEntityTimeline } from './views/timeline.ts'

/** What a few operations need beyond the memory itself. */
export interface OperationDeps {
  /**
   * Narrowed to the one dialog in use, the choice of a file for the export.
   */
  dialogs: Pick<Dialogs, 'chooseSavePath'>
  /**
   * Passed on when a speaker is linked and when a meeting's actions are collected.
   */
  recordings: RecordingService
  /**
   * Called after a new note is saved and after a suggestion is decided, never before the change
   * has gone through.
   */
  addUsageEvent: AddUsageEvent
}

/**
 * Names that begin with "on" are left out. Required takes away optional marks, so an operation
 * missing from the table below is a type error.
 */
type Requests = Omit<Required<Handlers<typeof memory>>, `on${string}`>

/**
 * Puts the service in front of each request's own arguments and keeps its answer type. That is why
 * a function that already takes the service first can be listed below by its bare name.
 */
export type MemoryOperations = {
  [Name in keyof Requests]: Requests[Name] extends (...args: infer Args) => infer Answer
    ? (ctx: MemoryService, ...args: Args) => Answer
    : never
}

/**
 * The table holds no state of its own beyond the captured dependencies. Wrappers exist only where
 * a call needs one of these, a default, a narrower context or a step before or after it. Inside a
 * method such as noteGet, the same name means the imported function, because a method's name is
 * not a binding in its own body; the call is therefore no recursion.
 */
export function memoryOperations(deps: OperationDeps): MemoryOperations {
  return {
    status: memoryStatus,
    // The two fields after the spread win over blocks of the same name.
    hub: ctx => ({
      ...hubBlocks(ctx.readCtx()),
      recentResearch: listResearch(ctx.db, { limit: 3 }),
      memoryStatus: memoryStatus(ctx),
    }),
    search,

    // A request without a filter is passed on as an empty one, so the list function need not
    // handle a missing value.
    listEntities: (ctx, filter) => entityList(ctx.readCtx(), filter ?? {}),
    // Possible duplicates are looked up with the full service and handed in, since the page itself
    // gets only the read context.
    entity: (ctx, id) => entityPage(ctx.readCtx(), id, duplicates(ctx, id)),
    timeline: (ctx, request) => buildEntityTimeline(ctx.readCtx(), request),
    duplicates,
    merge,
    unmerge,
    deletionPreview,
    deleteEntity,
    restoreEntity,

    resolveSpeaker,
    linkSpeaker: (ctx, link) => linkSpeaker(ctx, link, deps.recordings),
    liveContext,

    createItem,
    updateItem,
    retractItem,
    deleteItem,
    setRelation,
    endRelation,
    deleteRelation,
    listLabels,
    saveLabel,
    undo,

    listProposals: (ctx, filter) => listProposals(ctx, filter ?? {}),
    decideProposal,
    submitNote,
    deleteNote,

    notesList,
    // The list is built in full for the filter first; the comparison with the versions the page
    // already knows comes after it, so it never stands in for the query.
    notesListUpdate: async (ctx, { filter, knownVersions }) =>
      noteListUpdate(await notesList(ctx, filter), knownVersions),
    notesSearch,
    notesBacklinks,
    notesTasks,
    noteSetTask,
    noteGet(ctx, id) {
      // Runs before the read, so the note returned already reflects whatever this call changes.
      notesMigration(ctx)
      return noteGet(ctx, id)
    },
    noteSave(ctx, request) {
      const note = noteSave(ctx, request)
      // Only a request without an id creates a note. Saving an existing one is not counted, and a
      // save that throws never gets here.
      if (!request.id) deps.addUsageEvent(noteCreatedEvent(note.source, new Date()))
      return note
    },
    noteSuggestionDecide(ctx, decision) {
      // The kind has to be read first, because only pending chips are found and the decision ends
      // that state. For an unknown chip this throws, so there is neither a decision nor a usage
      // event.
      const { kind } = pendingChip(ctx.db, decision.noteId, decision.chipId)
      const note = noteSuggestionDecide(ctx, decision)
      deps.addUsageEvent(suggestionEvent(decision.accept, kind, new Date()))
      return note
    },
    meetingActions: (ctx, meetingId) => collectMeetingActions(ctx, deps.recordings, meetingId),

    listProjects: ctx => projectList(ctx.readCtx()),
    project: (ctx, id) => buildProjectDetail(ctx.readCtx(), id),
    meetingProjects: (ctx, meetingId) => meetingProjects(ctx.db, meetingId),
    createProject,
    setMeetingProject,

    getSettings: ctx => ctx.settings,
    setSettings,
    rebuild,
    usage: usageReport,
    async exportAll(ctx) {
      const name = `tavrine-memory-${today()}.json`
      const path = await deps.dialogs.chooseSavePath(mainText('dialog.exportMemory'), name)
      // Without a chosen path nothing is exported. The answer keeps the shape of a real export,
      // with a null path and zero counts, so the page can read both alike.
      return path
        ? exportTo(ctx, path)
        : { path: null, counts: { entities: 0, items: 0, relations: 0, notes: 0, proposals: 0 } }
    },
    // Null tells the page that this memory has no sync, where optional chaining alone would give
    // undefined.
    syncStatus: ctx => ctx.sync?.status() ?? null,
    syncNow: ctx => ctx.sync?.syncNow() ?? null,
  }
}
