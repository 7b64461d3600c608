/** What the product is called and where people find it. */
export const PRODUCT_NAME = 'Tavrine'
export const WEB_BASE = 'https://tavrine.example'
export const SUPPORT_ADDRESS = 'support@tavrine.example'
export const DOWNLOAD_PAGE = `${WEB_BASE}/download`
