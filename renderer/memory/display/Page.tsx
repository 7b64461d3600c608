import type { ReactNode } from 'react'
import { keepFocus } from '../../kit/behaviour/keep-focus.ts'
import { classNames } from '../../kit/class-names.ts'
import { pageClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'

/** A memory screen. All views share one scroller, so it starts by scrolling that to the top. */
export function Page({ wide, children }: { wide?: boolean; children: ReactNode }) {
  return (
    <div ref={openPage} className={classNames(pageClass, !wide && layout.page)}>
      {children}
    </div>
  )
}

function openPage(page: HTMLElement | null) {
  scrollToTop(page)
  return keepFocus(page)
}

export function scrollToTop(element: Element | null): void {
  element?.closest('main')?.scrollTo(0, 0)
}
