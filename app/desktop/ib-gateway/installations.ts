import { compareVersions } from '../update-policy';
import type { GatewaySystem } from './system';

interface Installation {
  file: string;
  version: string;
  modifiedAt: number;
}

/**
 * The version: `10.30` in "IB Gateway 10.30", `1030` in "…\1030\ibgateway.exe". Empty if there is
 * none.
 */
function readVersion(file: string): string {
  const named = [...file.matchAll(/IB Gateway\s+(\d+(?:\.\d+)*)/gi)].at(-1);
  const found = named ?? /[\\/](\d+(?:\.\d+)*)[\\/]ibgateway\.exe$/i.exec(file);
  return found?.[1] ?? '';
}

function compareNewestFirst(a: Installation, b: Installation): number {
  return compareVersions(b.version, a.version) || b.modifiedAt - a.modifiedAt;
}

/**
 * Files to try: configured ones first, then detected ones from the newest, then the default paths.
 * Only existing files, without duplicates.
 */
export async function orderInstallations(
  system: GatewaySystem,
  found: string[],
  usual: string[],
): Promise<string[]> {
  const { IB_GATEWAY_APP_PATH, IB_GATEWAY_PATH, IB_GATEWAY_EXE } = system.env;
  const configured = [IB_GATEWAY_APP_PATH, IB_GATEWAY_PATH, IB_GATEWAY_EXE].filter(
    (file): file is string => Boolean(file?.trim()),
  );
  const inspect = async (files: string[]): Promise<Installation[]> => {
    const installations = files.map(async (file) => {
      const modifiedAt = await system.findModifiedAt(file);
      return modifiedAt === null ? [] : [{ file, version: readVersion(file), modifiedAt }];
    });
    return (await Promise.all(installations)).flat();
  };
  const installations = [
    ...(await inspect(configured)),
    ...(await inspect(found)).sort(compareNewestFirst),
    ...(await inspect(usual)),
  ];
  return [...new Set(installations.map(({ file }) => file))];
}
