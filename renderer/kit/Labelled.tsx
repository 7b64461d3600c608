import type { ReactNode } from 'react'
import { labelClass } from './fields.ts'

/** A field below its name. */
export function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field comes as its child
    <label>
      <span className={labelClass}>{label}</span>
      {children}
    </label>
  )
}
