interface Validity {
  validFrom?: string | null
  validTo?: string | null
}

/** Whether something holds on a day, such as "2026-03-02". A month or a year counts from its first day. */
export function holdsOn(day: string, { validFrom, validTo }: Validity): boolean {
  return (validFrom ?? '') <= day && !isOverOn(day, validTo)
}

export function isOverOn(day: string, validTo: string | null | undefined): boolean {
  return Boolean(validTo && validTo <= day)
}
