export const onboardLang = {}
