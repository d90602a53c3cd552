export function readConfiguredIbPort(): string | undefined {
  return process.env['IB_PORT'];
}
