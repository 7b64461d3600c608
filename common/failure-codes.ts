/** Failures that any request can meet. Pages word them in `renderer/texts/refusal.ts`. */
export type FailureCode =
  /** Something that nobody foresaw; its message is for the log. */
  | 'unexpected'
  | 'disk_full'
  | 'folder_refused'
  | 'unreachable'
  | 'no_improvement'
  | 'llm_unavailable'
  | 'llm_incomplete'
  | 'llm_refused'
  | 'llm_limit'
  | 'llm_key_refused'
  | 'llm_no_credit'
  | 'llm_unknown_model'
  | 'llm_needs_model'
