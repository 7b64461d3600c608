import type { ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { pageClass } from '../../kit/fields.ts'
import layout from './layout.module.css'

/** A memory screen. All views share one scroller, so it starts by scrolling that to the top. */
export function Page({ wide, children }: { wide?: boolean; children: ReactNode }) {
  return (
    <div ref={scrollToTop} className={classNames(pageClass, !wide && layout.page)}>
      {children}
    </div>
  )
}

export function scrollToTop(element: Element | null): void {
  element?.closest('main')?.scrollTo(0, 0)
}
