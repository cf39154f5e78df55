/** For `vi.waitFor` and `vi.waitUntil`, which give up after a second. Only what never comes takes as long. */
export const PATIENCE = { timeout: 50_000, interval: 50 }
