/*
 * Replaces what was heard with dictionary terms and snippet texts. matchSnippet compares the whole
 * dictation with the triggers, while the other exported functions look for forms inside the text
 * through replaceForms. Before the model, what is written goes through the caller's holder; for
 * the model's answer, restoreDictionaryVariants uses a holder of its own and restores it before
 * returning.
 */
import { escapeRegExp } from '../../values.ts'
import type { CleanupTerm, Snippet } from '../lexicon.ts'
import { hasJapanese, toHalfWidth } from './japanese.ts'
import { PlaceholderHolder, protectTerms, replaceOutside } from './placeholders.ts'
import { ALNUM } from './word-lists.ts'

export type SnippetRule = Pick<Snippet, 'trigger' | 'text'>

/**
 * "My link!" and "my  link" both give "my link".
 */
function snippetKey(text: string): string {
  return toHalfWidth(text.normalize('NFKC'))
    .toLowerCase()
    .replace(/[\p{P}\p{S}\s]+/gu, ' ')
    .trim()
}

/** The snippet whose trigger is all that was said. */
export function matchSnippet(text: string, snippets: readonly SnippetRule[] = []): SnippetRule | undefined {
  // Text of nothing but punctuation has an empty key, which must not match a trigger that is empty
  // as well.
  const key = snippetKey(text)
  return key ? snippets.find(snippet => snippetKey(snippet.trigger) === key) : undefined
}

/** Japanese has no word boundaries, so a Japanese edge matches inside a longer run. */
function termPattern(term: string): string {
  const characters = [...term.trim()]
  const isWordEdge = (character = '') => /[\p{L}\p{N}]/u.test(character) && !hasJapanese(character)
  // The term "AI" is thus not found in "mail", nor behind the hyphen of "open-ai".
  const before = isWordEdge(characters[0]) ? String.raw`(?<![\p{L}\p{N}@/-])` : ''
  const after = isWordEdge(characters.at(-1)) ? `(?![@/-]?${ALNUM})` : ''
  return before + term.trim().split(/\s+/).map(escapeRegExp).join(String.raw`\s+`) + after
}

const spacedKey = (text: string) => text.toLowerCase().replace(/\s+/g, ' ')
const heardForm = (text: string) => toHalfWidth(text.normalize('NFKC')).trim()

/** Replaces heard forms, the longest first. */
function replaceForms(
  text: string,
  forms: Array<{ heard: string; to: string }>,
  write: (to: string) => string,
) {
  // compiling a pattern for each of a thousand words would be felt; only those in the text need one
  const haystack = spacedKey(text)
  // In an alternation the first branch that fits wins, so "New York City" must stand before "New
  // York".
  const present = forms
    .filter(({ heard }) => heard && haystack.includes(spacedKey(heard)))
    .sort((a, b) => b.heard.length - a.heard.length)
  // A pattern built from no forms would match the empty string everywhere.
  if (present.length === 0) return text
  const search = new RegExp(present.map(form => termPattern(form.heard)).join('|'), 'giu')
  return replaceOutside(text, search, match => {
    const form = present.find(each => spacedKey(each.heard) === spacedKey(match))
    return form ? write(form.to) : match
  })
}

export function applySnippetTriggers(
  text: string,
  snippets: readonly SnippetRule[],
  holder: PlaceholderHolder,
): string {
  // Each snippet gets its own pass, so a longer trigger takes its words before a shorter one
  // inside it can. map makes a new array, so sorting leaves the caller's list in its order.
  return snippets
    .map(snippet => ({ heard: toHalfWidth(snippet.trigger).trim(), to: snippet.text }))
    .sort((a, b) => b.heard.length - a.heard.length)
    .reduce((result, form) => replaceForms(result, [form], to => holder.hold(to)), text)
}

export function applyDictionary(
  text: string,
  dictionary: readonly CleanupTerm[],
  holder: PlaceholderHolder,
): string {
  // The term itself is also a heard form, so "github" is written as "GitHub" even without any
  // variants.
  const forms = dictionary
    .filter(({ to }) => to.trim())
    .flatMap(({ to, from }) => [to, ...from].map(form => ({ heard: heardForm(form), to })))
  return replaceForms(text, forms, to => holder.hold(to, true))
}

/** For the model's answer, which may have written a heard variant back. */
export function restoreDictionaryVariants(text: string, dictionary: readonly CleanupTerm[]): string {
  // A variant that differs from its term only in case is left out, so the case the model chose
  // stays.
  const forms = dictionary
    .flatMap(({ to, from }) => from.map(form => ({ heard: heardForm(form), to })))
    .filter(({ heard, to }) => heard.toLowerCase() !== to.toLowerCase())
  const holder = new PlaceholderHolder()
  return holder.restore(replaceForms(protectTerms(text, holder), forms, to => to))
}
