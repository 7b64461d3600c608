/** What the product is called and where people find it. */
export const PRODUCT_NAME = 'Tavrine'
export const WEB_BASE = 'https://tavrine.example'
