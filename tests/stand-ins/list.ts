import { AGENCIES } from '../../common/agencies/agencies';
import type { DestinationInput, FtpProtocol } from '../../common/agencies/deliveries/destinations';
import { startAdobeStandIn } from './adobe';
import { startDepositphotosStandIn } from './depositphotos';
import { startDreamstimeStandIn } from './dreamstime';
import { startGettyStandIn } from './getty';
import { startModelServer } from './models/model-server';
import { startPond5StandIn } from './pond5';
import type { StandInPorts } from './resolver';
import { startShutterstockStandIn } from './shutterstock';
import { startFtpStandIn } from './transfer/ftp';
import { startSftpStandIn } from './transfer/sftp';

/** All stand-ins that a Corvalo can be started beside. A new one adds an entry. */
export const STAND_INS = {
  model: entry(startModelServer, ({ url, apiUrl }) => ({
    settings: { ollamaUrl: url, extractOllamaUrl: url, aiApiUrl: apiUrl, extractApiUrl: apiUrl },
  })),
  ftp: entry(() => startFtpStandIn('plain'), asDestination('ftp', 21)),
  ftps: entry(() => startFtpStandIn('explicit'), asDestination('ftps', 21)),
  sftp: entry(startSftpStandIn, asDestination('sftp', 22)),
  adobe: entry(startAdobeStandIn, ({ ports, state, sftp }) => ({
    isPortal: true,
    hosts: ports,
    settings: {
      adobestock_email: state.account.email,
      adobestock_pass: state.account.password,
      adobestock_sftp_user: sftp.login.username,
      adobestock_sftp_pass: sftp.login.password,
    },
  })),
  shutterstock: entry(startShutterstockStandIn, ({ ports, ftp }) => ({
    isPortal: true,
    hosts: ports,
    settings: { shutterstock_user: ftp.login.username, shutterstock_pass: ftp.login.password },
  })),
  getty: entry(startGettyStandIn, ({ ports, state, bucketHost }) => ({
    isPortal: true,
    hosts: ports,
    environment: { CVO_GETTY_UPLOAD_HOST: bucketHost },
    settings: { getty_esp_username: state.account.username, getty_esp_password: state.account.password },
  })),
  depositphotos: entry(startDepositphotosStandIn, ({ ports, ftp, uploadHost }) => ({
    isPortal: true,
    hosts: ports,
    environment: { CVO_DEPOSITPHOTOS_UPLOAD_HOST: uploadHost },
    settings: { depositphotos_ftp_user: ftp.login.username, depositphotos_ftp_pass: ftp.login.password },
  })),
  pond5: entry(startPond5StandIn, ({ ports }) => ({ isPortal: true, hosts: ports })),
  dreamstime: entry(startDreamstimeStandIn, ({ port, login }) => ({
    hosts: { [AGENCIES.dreamstime.transferHost]: port },
    settings: { dreamstime_ftp_user: login.username, dreamstime_ftp_pass: login.password },
  })),
};

/** What Corvalo must know to meet a stand-in. */
export interface Introduction {
  /** A transfer host stands before the wildcard of its agency. */
  hosts?: StandInPorts;
  settings?: Record<string, string>;
  environment?: Record<string, string>;
  destination?: DestinationInput;
  /** It has pages, which Corvalo opens in Chrome. */
  isPortal?: boolean;
}

function entry<StandIn extends { close(): unknown }>(
  start: () => Promise<StandIn>,
  introduce: (standIn: StandIn) => Introduction,
) {
  return async () => {
    const standIn = await start();
    return { standIn, introduction: introduce(standIn) };
  };
}

function asDestination(protocol: FtpProtocol, usualPort: number) {
  const host = `${protocol}.stand-in.test`;
  const name = `${protocol.toUpperCase()} stand-in`;
  return ({
    port,
    login,
  }: {
    port: number;
    login: { username: string; password: string };
  }): Introduction => ({
    hosts: { [host]: port },
    destination: { name, protocol, host, port: usualPort, ...login },
  });
}
