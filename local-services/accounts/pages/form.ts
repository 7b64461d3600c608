/*
 * Ties the page's form, buttons and message lines to asynchronous work. A task passes through
 * `run`, which locks the buttons, clears the old message and turns a thrown error into the name of
 * a sentence that `showMessage` reveals.
 */
import { FormError } from './account.ts'

/** Runs the page's one task when its form is sent, and tells in the page's own words why it failed. */
export function onSubmit(work: (fields: Record<string, string>, button: string) => Promise<void>): void {
  const form = element<HTMLFormElement>('form')
  form.addEventListener('submit', event => {
    event.preventDefault()
    // `submitter` is null when no button sent the form; the work then gets an empty name.
    const button = (event.submitter as HTMLButtonElement | null)?.value ?? ''
    const fields = Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value)]))
    void run(() => work(fields, button))
  })
}

export async function run(work: () => Promise<void>): Promise<void> {
  const buttons = [...document.querySelectorAll('button')]
  for (const button of buttons) button.disabled = true
  showMessage(null)
  try {
    await work()
  } catch (error) {
    // Nothing is thrown further, so the buttons below are enabled again after a failure too.
    showMessage(error instanceof FormError ? error.message : 'failed')
  }
  for (const button of buttons) button.disabled = false
}

export function showDone(): HTMLElement {
  element('#ask').hidden = true
  const done = element('#done')
  done.hidden = false
  return done
}

export function element<Kind extends HTMLElement>(selector: string): Kind {
  return document.querySelector(selector) as Kind
}

export function showMessage(message: string | null): void {
  // Null equals no line's name, so it hides them all.
  for (const line of document.querySelectorAll<HTMLElement>('[data-message]')) {
    line.hidden = line.dataset.message !== message
  }
}
