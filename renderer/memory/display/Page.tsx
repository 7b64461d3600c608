import type { MouseEvent, ReactNode } from 'react'
import { keepFocus } from '../../kit/behaviour/keep-focus.ts'
import { classNames } from '../../kit/class-names.ts'
import { pageClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'

/** A memory screen. All views share one scroller, so it starts by scrolling that to the top. */
export function Page({ wide, children }: { wide?: boolean; children: ReactNode }) {
  return (
    <div
      ref={openPage}
      className={classNames(pageClass, !wide && layout.page)}
      onClickCapture={ignoreSecondClick}
    >
      {children}
    </div>
  )
}

function openPage(page: HTMLElement | null) {
  scrollToTop(page)
  return keepFocus(page)
}

/** What a click changes moves the rows below, so the second half of a double click would hit another one's button. */
function ignoreSecondClick(event: MouseEvent): void {
  if (event.detail < 2 || !(event.target as Element).closest('button')) return
  event.preventDefault()
  event.stopPropagation()
}

export function scrollToTop(element: Element | null): void {
  element?.closest('main')?.scrollTo(0, 0)
}
