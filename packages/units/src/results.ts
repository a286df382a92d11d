/*
 * Builds the plain records by which functions report success or refusal as a value, told apart by
 * their status.
 */
import type { QuantityDiagnosticCode, QuantityRefusal, QuantitySuccess } from '@zorlen/types';

export function success<Value>(value: Value): QuantitySuccess<Value> {
  return { status: 'success', value };
}

/**
 * Called directly where neither shorthand below fits, as for the status "indeterminate".
 */
export function refusal(
  status: QuantityRefusal['status'],
  code: QuantityDiagnosticCode,
  message: string,
): QuantityRefusal {
  return { status, diagnostic: { code, message } };
}

export function invalid(code: QuantityDiagnosticCode, message: string): QuantityRefusal {
  return refusal('invalid', code, message);
}

export function unsupported(code: QuantityDiagnosticCode, message: string): QuantityRefusal {
  return refusal('unsupported', code, message);
}
