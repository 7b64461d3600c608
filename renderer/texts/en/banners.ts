export const banners = {}
