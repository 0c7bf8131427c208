// How the failure of a browser action is told to the model.

/** Driver errors come as plain ones, so their words have to tell them apart. */
export function classifyBrowserActionError(error: unknown, message: string): string {
  const name = (error as { name?: unknown } | null | undefined)?.name;
  if (typeof name === 'string' && name !== '' && name !== 'Error') return name;
  if (message.includes('Invalid coordinates for')) return 'InvalidBrowserActionCoordinatesError';
  if (message.includes('Input.dispatchMouseEvent')) return 'PlaywrightInvalidMouseEventError';
  if (message.includes('elementFromPoint') && message.includes('non-finite'))
    return 'PlaywrightNonFiniteCoordinateError';
  return 'Error';
}

const COORDINATE_ERRORS: readonly string[] = [
  'PlaywrightInvalidMouseEventError',
  'PlaywrightNonFiniteCoordinateError',
];

export function browserActionErrorMessage(actionName: string, message: string, errorClass: string): string {
  return COORDINATE_ERRORS.includes(errorClass)
    ? `Invalid coordinates for ${actionName}: browser received non-finite or out-of-range coordinates`
    : message;
}
