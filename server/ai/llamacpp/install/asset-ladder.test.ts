import { expect, it } from 'vitest';
import { parseNvidiaSmi, parseVulkanIcdQuery } from './accelerator';
import { assetLadder } from './asset-ladder';
import { NO_DEVICE, parseListDevices } from './first-run';

const NOTHING = { nvidia: null, vulkanIcd: false, translated: false };

function builds(platform: string, arch: string, detection: object): string {
  return assetLadder(platform, arch, { ...NOTHING, ...detection }, 'b1')
    .map(({ runtime }) => runtime.replace(/^llama-b1-bin-|^win-|-x64\.zip$|\.tar\.gz$/g, ''))
    .join(' ');
}

it.each([
  ['RTX, 610.0, 8.6, 8192 MiB', 'win-cuda-13.3 win-vulkan win-cpu'],
  ['\r\nRTX, 560.94, 8.6, 8192 MiB\r\nRTX, 610.0, 12.0, 1 MiB', 'win-cuda-12.4 win-vulkan win-cpu'],
  ['RTX, 551.61, 7.5, 8192 MiB', 'win-cuda-12.4 win-vulkan win-cpu'],
  ['GTX, 620.00, 6.1, 8192 MiB', 'win-cuda-12.4 win-vulkan win-cpu'],
  ['B200, 560.94, 10.0, 8192 MiB', 'win-cuda-12.4 win-vulkan win-cpu'],
  ['RTX, 610, 12.0, 8192 MiB', 'win-cuda-13.3 win-vulkan win-cpu'],
  ['RTX, 600.10, 12.0, 8192 MiB', 'win-cpu'],
  ['RTX, 551.7, 8.6, 8192 MiB', 'win-cpu'],
  ['RTX, 560.94.01, 8.6, 8192 MiB', 'win-cpu'],
  ['RTX, 610.0, [N/A], 8192 MiB', 'win-cpu'],
  ['RTX, 610.0, 8.6, [N/A]', 'win-cpu'],
  ['NVML says, 610.0, 8.6, 8192 MiB', 'win-cpu'],
])('on Windows with %j tries %s', (output, expected) => {
  expect(builds('win32', 'x64', { nvidia: parseNvidiaSmi(output) })).toBe(expected);
});

it.each([
  ['win32', 'x64', { vulkanIcd: true }, 'win-vulkan win-cpu'],
  ['darwin', 'arm64', {}, 'macos-arm64'],
  ['darwin', 'x64', { translated: true }, 'macos-arm64'],
  ['darwin', 'x64', {}, 'macos-x64'],
  ['win32', 'arm64', { vulkanIcd: true }, ''],
  ['linux', 'x64', {}, ''],
])('on %s/%s with %j tries "%s"', (platform, arch, detection, expected) => {
  expect(builds(platform, arch, detection)).toBe(expected);
});

it('takes only enabled Vulkan drivers from the registry', () => {
  const listing = [
    'HKEY_LOCAL_MACHINE\\SOFTWARE\\Khronos\\Vulkan\\Drivers',
    '    C:\\Program Files\\on.JSON    REG_DWORD    0x0',
    '    C:\\off.json    REG_DWORD    0x1',
    '    C:\\text.json    REG_SZ    0',
    '    C:\\driver.dll    REG_DWORD    0',
  ];
  expect(parseVulkanIcdQuery(listing.join('\r\n'))).toEqual(['C:\\Program Files\\on.JSON']);
});

it.each([
  ['Vulkan0: Intel(R) Arc (6180 MiB, 5406 MiB free)\r', { backend: 'Vulkan', totalMiB: 6180, freeMiB: 5406 }],
  [
    'BLAS: Accelerate (0 MiB, 0 MiB free)\n  MTL0: Apple M1 (10922 MiB, 9 MiB free)',
    { backend: 'Metal', totalMiB: 10922, freeMiB: 9 },
  ],
  ['BLAS: Accelerate (0 MiB, 0 MiB free)', NO_DEVICE],
  ['(none)', NO_DEVICE],
])('reads the device in %j', (lines, device) => {
  expect(parseListDevices(`Available devices:\n  ${lines}\n`)).toEqual(device);
});
