/** QA-local builds keep composer texts in local storage instead of the window's memory. */
export const QA_LOCAL_BUILD_ENABLED: boolean = false;
