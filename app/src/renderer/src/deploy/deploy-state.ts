export class DeploySignIn {
  started(): void {}
  ended(_: 'deployed' | 'cancelled'): boolean {
    return false
  }
  reset(): void {}
}
