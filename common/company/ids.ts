const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const DIRECTORY_ID = /^[A-Za-z0-9_-]{1,64}$/
const CATEGORY_ID = /^[a-z0-9_]{1,40}$/

export const isUuid = (id: unknown): id is string => typeof id === 'string' && UUID.test(id)
export const isDirectoryId = (id: unknown): id is string => typeof id === 'string' && DIRECTORY_ID.test(id)
export const isCategoryId = (id: unknown): id is string => typeof id === 'string' && CATEGORY_ID.test(id)

export const subjectKinds = ['person', 'contact', 'account'] as const
export type SubjectKind = (typeof subjectKinds)[number]

/** An entry of the directory: an employee, a customer contact or a customer company. */
export interface CompanySubjectRef {
  kind: SubjectKind
  id: string
}

/** The list as it is `now`, with what one admin added to and took out of the list that they had `read`. */
export const withOwnIds = (read: readonly string[], own: readonly string[], now: readonly string[]) => [
  ...now.filter(id => own.includes(id) || !read.includes(id)),
  ...own.filter(id => !read.includes(id) && !now.includes(id)),
]

/** Null stands for a chat over the whole company. */
export function normalizeChatScope(scope: unknown): CompanySubjectRef | null {
  const { kind: given, id } = (scope ?? {}) as Record<string, unknown>
  const kind = subjectKinds.find(each => each === given)
  return kind && isDirectoryId(id) ? { kind, id } : null
}
