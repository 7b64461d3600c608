import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { Fragment, type ReactNode, useCallback, useRef } from 'react'
import { indexesInUse, observeListOffset, scrollParent } from './behaviour/virtual-list-dom.ts'

interface VirtualListProps<Item> {
  items: readonly Item[]
  itemKey: (item: Item, index: number) => string | number
  /** A number is the exact height of every row. A function is an estimate, and rows are then measured. */
  height: number | ((item: Item) => number)
  /** Rows to render wherever they are, such as one that is about to be scrolled into view. */
  keepMounted?: (item: Item, index: number) => boolean
  /** How many rows stand ready beyond each edge. */
  overscan?: number
  /** Makes it a list for assistive technology. */
  label?: string
  className?: string
  rowClassName?: string
  children: (item: Item, index: number) => ReactNode
}

/**
 * Renders only the rows near the visible part of the nearest scrolling ancestor, which may hold other things too. A
 * row with the focus, an open menu or selected text stays mounted. Rows lie in normal flow, so the browser's scroll
 * anchoring absorbs wrong estimates; give them padding, not margins.
 */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const {
    items,
    itemKey,
    height,
    keepMounted,
    overscan = 6,
    label,
    className,
    rowClassName,
    children,
  } = props
  const list = useRef<HTMLDivElement>(null)
  const scroller = useRef<Element>(null)
  const isFixed = typeof height === 'number'
  const estimate = (index: number) => (isFixed ? height : height(items[index] as Item))

  const virtualizer = useVirtualizer({
    count: items.length,
    overscan,
    estimateSize: estimate,
    getItemKey: useCallback((index: number) => itemKey(items[index] as Item, index), [items]),
    getScrollElement: () => (scroller.current ??= list.current && scrollParent(list.current)),
    initialRect: { width: innerWidth, height: innerHeight },
    observeElementOffset: ({ scrollElement }, report) =>
      list.current && scrollElement
        ? observeListOffset(list.current, scrollElement, offset => report(offset, false))
        : undefined,
    // the scroll position belongs to the page
    scrollToFn: () => {},
    rangeExtractor: range => {
      const kept = keepMounted ? items.flatMap((item, i) => (keepMounted(item, i) ? i : [])) : []
      const inUse = indexesInUse(list.current).filter(index => index < items.length)
      return [...new Set([...defaultRangeExtractor(range), ...kept, ...inUse])].sort((a, b) => a - b)
    },
  })

  const rows = virtualizer.getVirtualItems()
  return (
    <div ref={list} className={className} {...(label && { role: 'list', 'aria-label': label })}>
      {rows.map(({ key, index, start }, i) => (
        <Fragment key={key}>
          <Spacer height={start - (rows[i - 1]?.end ?? 0)} />
          <div
            ref={isFixed ? undefined : virtualizer.measureElement}
            data-index={index}
            className={rowClassName}
            style={isFixed ? { height } : undefined}
            {...(label && { role: 'listitem', 'aria-posinset': index + 1, 'aria-setsize': items.length })}
          >
            {children(items[index] as Item, index)}
          </div>
        </Fragment>
      ))}
      <Spacer height={virtualizer.getTotalSize() - (rows.at(-1)?.end ?? 0)} />
    </div>
  )
}

function Spacer({ height }: { height: number }) {
  return height > 0 ? <div aria-hidden style={{ height, overflowAnchor: 'none' }} /> : null
}
