import styles from './fields.module.css'

/** Classes for plain elements that have no component of their own. */
export const inputClass = styles.input ?? ''
export const textareaClass = styles.textarea ?? ''
/** A button that looks like the text around it. */
export const linkClass = styles.link ?? ''
export const selectClass = styles.select ?? ''
export const labelClass = styles.label ?? ''
export const pageClass = styles.page ?? ''
