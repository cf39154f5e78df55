/** Opens the provider's page for keys in the user's browser. */
export function KeyPageLink({ children }: { readonly children: string }) {
  return (
    <a
      href="https://openrouter.ai/settings/keys"
      target="_blank"
      rel="noopener noreferrer"
      className="rounded-xs text-accent underline-offset-2 hover:underline"
    >
      {children}
    </a>
  )
}
