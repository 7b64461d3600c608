import { useEffect, useEffectEvent } from 'react'

/** Of the browser, or one by which a part of the window asks something of another. */
type WindowEvent<Type> = Type extends keyof WindowEventMap ? WindowEventMap[Type] : CustomEvent

/** Hears an event for as long as the component is there. */
export function useWindowEvent<Type extends string>(
  type: Type,
  listener: (event: WindowEvent<Type>) => unknown,
): void {
  const onEvent = useEffectEvent((event: Event) => listener(event as WindowEvent<Type>))
  useEffect(() => {
    const hear = (event: Event) => void onEvent(event)
    window.addEventListener(type, hear)
    return () => window.removeEventListener(type, hear)
  }, [type])
}
