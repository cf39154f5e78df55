/**
 * Keeps what is signed, sealed or derived for one step from counting in another. Desktop, phone and relay must use the
 * same texts; none begins with another.
 */
export const LABELS = {
  relayAuthentication: 'kivo/relay-authentication/1',
  relayToken: 'kivo/relay-token/1',
  pairingProofKey: 'kivo/pairing-proof-key/1',
  pairingTranscript: 'kivo/pairing-transcript/1',
  pairingClaim: 'kivo/pairing-claim/1',
  pairingReply: 'kivo/pairing-reply/1',
  pairingConfirmation: 'kivo/pairing-confirmation/1',
  sessionTranscript: 'kivo/session-transcript/1',
  sessionDesktop: 'kivo/session-desktop/1',
  sessionPhone: 'kivo/session-phone/1',
  sessionFrame: 'kivo/session-frame/1',
} as const
