import {
  type DestinationField,
  type DestinationInput,
  type DestinationView,
  type FtpProtocol,
  isValidParallelUploads,
  PARALLEL_UPLOADS_DEFAULT,
} from '../../../../common/agencies/deliveries/destinations';
import { SECRET_MASK } from '../../settings/settings';

export const NAME_MAX_LENGTH = 40;
const FTP_DEFAULT_PORTS: Record<FtpProtocol, number> = { ftp: 21, ftps: 21, sftp: 22 };

/** A destination as it is typed. The mask as the password stands for the stored one. */
export interface FtpFormValues extends Required<Omit<DestinationInput, 'port'>> {
  port: string;
}

export const emptyFtpFormValues: FtpFormValues = {
  name: '',
  protocol: 'ftp',
  host: '',
  port: String(FTP_DEFAULT_PORTS.ftp),
  username: '',
  password: '',
  parallelUploads: PARALLEL_UPLOADS_DEFAULT,
};

export function formValuesFromDestination(destination: DestinationView): FtpFormValues {
  const { name, protocol, host, port, username, parallelUploads, hasPassword } = destination;
  return {
    name,
    protocol,
    host,
    port: String(port),
    username,
    password: hasPassword ? SECRET_MASK : '',
    parallelUploads,
  };
}

export function formValuesToPayload({
  name,
  port,
  username,
  password,
  ...rest
}: FtpFormValues): DestinationInput {
  return {
    ...rest,
    name: name.trim(),
    port: Number(port),
    username: username.trim(),
    ...(password !== SECRET_MASK && { password }),
  };
}

export function areFormValuesChanged(values: FtpFormValues, saved: FtpFormValues): boolean {
  return (Object.keys(values) as DestinationField[]).some((field) => values[field] !== saved[field]);
}

/** The port follows the protocol unless the user has typed one. */
export function switchFormProtocol(values: FtpFormValues, protocol: FtpProtocol): FtpFormValues {
  const isUsualPort = ['', String(FTP_DEFAULT_PORTS[values.protocol])].includes(values.port.trim());
  return { ...values, protocol, port: isUsualPort ? String(FTP_DEFAULT_PORTS[protocol]) : values.port };
}

type Named = Pick<DestinationView, 'id' | 'name'>;

export function findDuplicateDestination(
  name: string,
  list: readonly Named[],
  ownId?: string,
): Named | undefined {
  const folded = (text: string) => text.trim().toLowerCase();
  return list.find((other) => other.id !== ownId && folded(other.name) === folded(name));
}

export const hasBadHostChars = (host: string) => /[\s/:]/.test(host);

export const isValidPortText = (port: string) =>
  /^\d+$/.test(port) && Number(port) >= 1 && Number(port) <= 65535;

/** What stands in the way of saving. */
export function validateFtpFormValues(
  { name, host, port, username, password, parallelUploads }: FtpFormValues,
  list: readonly Named[],
  ownId?: string,
): (DestinationField | 'duplicate')[] {
  const isNameUsable = name.trim() !== '' && name.trim().length <= NAME_MAX_LENGTH;
  const isSound = {
    name: isNameUsable,
    duplicate: !isNameUsable || !findDuplicateDestination(name, list, ownId),
    host: host !== '' && !hasBadHostChars(host),
    port: isValidPortText(port),
    username: username.trim() !== '',
    password:
      password === SECRET_MASK ? ownId !== undefined : password !== '' && !password.includes(SECRET_MASK),
    parallelUploads: isValidParallelUploads(parallelUploads),
  };
  return (Object.keys(isSound) as (keyof typeof isSound)[]).filter((field) => !isSound[field]);
}
