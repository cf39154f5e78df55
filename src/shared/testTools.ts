/** Names the private file that tells the test tools server where it works. */
export const TEST_TOOLS_CONTEXT_ENV = 'KIVO_TEST_TOOLS_CONTEXT'

/** The longest that one call may take, with all its commands. */
export const TEST_TOOLS_MAX_TIMEOUT_SEC = 1800
