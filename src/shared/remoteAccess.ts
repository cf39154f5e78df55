// What the settings show of the phones, and of the relay between them and this computer.

export interface RemoteAccessSettings {
  readonly enabled: boolean
  /** Phones may open terminals. */
  readonly terminal: boolean
  readonly relay: 'default' | 'custom'
  /** Kept while the default relay is chosen. */
  readonly customUrl: string | null
}

export interface RemoteAccessStatus {
  readonly state: 'disabled' | 'connecting' | 'connected' | 'reconnecting' | 'error'
  readonly relayUrl: string
  readonly lastConnectedAt?: number
  /** Only with the state "error". */
  readonly errorCode?: 'identity_revoked' | 'replaced' | 'secure_storage_unavailable' | 'invalid_url' | 'unknown'
}

/** A code that a phone can scan. */
export interface PairingOffer {
  readonly handle: string
  readonly qrDataUrl: string
  readonly expiresAt: number
}

export type PairingResult = 'paired' | 'expired' | 'failed' | 'cancelled' | 'connection_lost'

/** How an offer has ended. */
export interface PairingEvent {
  readonly handle: string
  readonly result: PairingResult
  readonly device?: PhoneView
}

export interface PhoneView {
  readonly id: string
  readonly name: string
  readonly pairedAt: number | null
  readonly lastSeenAt: number | null
  readonly online: boolean
  /** Paired on another relay than the one in use. */
  readonly otherRelay: boolean
}
