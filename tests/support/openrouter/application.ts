import { makeProgram } from '../program.ts'

/** The environment of an application whose calls to the service reach a stand-in on this port. */
export async function leadApplicationTo(port: number): Promise<{ readonly NODE_OPTIONS: string }> {
  const { path } = await makeProgram(`
    import { leadServiceTo } from './tests/support/openrouter/dispatcher.ts'
    leadServiceTo(${port})`)
  return { NODE_OPTIONS: `--require ${path}` }
}
