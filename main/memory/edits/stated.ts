/** What the user wrote is sticky, so that extraction never overrides it. */
export const USER_STATED = { origin: 'user_stated', sticky: true } as const
