import { useKeptState } from '../../store/kept-state.ts'
import type { MentionInsertion } from './mentions.ts'

const EMPTY: MentionInsertion = { text: '', caret: 0 }

/** What the user types on the page, and where. */
export const useQuestionDraft = () => useKeptState('question', EMPTY)
